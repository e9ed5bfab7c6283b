#include "net/connection_places.hpp"

#include <boost/asio/post.hpp>
#include <map>

#include "net/byte_stream.hpp"
#include "net/memory_return.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t CROWD = 128;  // places

struct Guest {
  std::weak_ptr<ByteStream> stream;
  std::size_t places;
};

struct Port {
  std::map<std::uint64_t, Guest> guests;  // the oldest first
  std::size_t places = 0;
};

struct Places {
  std::mutex mutex;
  std::map<std::uint16_t, Port> ports;
  std::size_t taken = 0;
  std::uint64_t last_number = 0;

  std::weak_ptr<ByteStream> vacate(Port& port, std::uint64_t number) {
    auto entry = port.guests.extract(number);
    if (!entry) return {};
    port.places -= entry.mapped().places;
    taken -= entry.mapped().places;
    return std::move(entry.mapped().stream);
  }

  std::weak_ptr<ByteStream> vacate_oldest() {
    const auto crowding = [](const auto& entry) { return entry.second.places; };
    Port& port = std::ranges::max_element(ports, {}, crowding)->second;
    return vacate(port, port.guests.begin()->first);
  }
};

Places& places() {
  static Places all;
  return all;
}

}  // namespace

ConnectionPlace::ConnectionPlace(const std::shared_ptr<ByteStream>& stream, std::uint16_t port, bool has_tls)
    : port_(port) {
  const std::size_t needed = has_tls ? PLACES_FOR_TLS : 1;
  Places& all = places();
  std::unique_lock lock(all.mutex);
  std::vector<std::weak_ptr<ByteStream>> displaced;
  while (all.taken + needed > CONNECTION_PLACES) displaced.push_back(all.vacate_oldest());
  number_ = ++all.last_number;
  all.ports[port].guests.emplace(number_, Guest{stream, needed});
  all.ports[port].places += needed;
  all.taken += needed;

  lock.unlock();  // a stream that ends here gives up its own place
  for (const auto& guest : displaced)
    if (const auto open = guest.lock(); open && !is_trusted(open->get_executor()))
      asio::post(open->get_executor(), [open] { open->close(); });
}

ConnectionPlace::~ConnectionPlace() {
  Places& all = places();
  std::lock_guard lock(all.mutex);
  all.vacate(all.ports[port_], number_);
  if (all.taken > CROWD) return_free_memory_soon();
}

}  // namespace vezuz_izev
