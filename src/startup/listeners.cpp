#include "startup/listeners.hpp"

namespace vezuz_izev {

EndpointHandle::EndpointHandle(asio::any_io_executor executor, std::vector<std::uint16_t> ports,
                               Listening listening, ListenerRules rules, std::optional<TlsIdentity> identity,
                               BeginServing begin_serving)
    : executor_(std::move(executor)),
      ports_(std::move(ports)),
      listening_(listening),
      rules_(std::move(rules)),
      identity_(std::move(identity)),
      begin_serving_(std::move(begin_serving)) {}

bool EndpointHandle::has_port_to_itself() const {
  return std::ranges::any_of(ports_, [this](std::uint16_t port) {
    return servers_.contains({port, "127.0.0.1"}) && !taken_ports_.contains(port);
  });
}

Result<> EndpointHandle::listen() {
  if (has_port_to_itself()) return {};
  Result<> outcome;
  taken_ports_.clear();
  for (const std::uint16_t port : ports_) {
    for (const char* address : {"::1", "127.0.0.1"}) {
      const std::pair place(port, std::string_view(address));
      if (servers_.contains(place)) continue;
      auto socket = BoundSocket::open(address, port);
      if (socket) {
        servers_.try_emplace(place, executor_, std::move(*socket), rules_, identity_);
        continue;
      }
      if (socket.error().code == "address_in_use") taken_ports_.insert(port);
      if (place.second == "127.0.0.1") outcome = pass_on(socket);
    }
    if (listening_ == Listening::on_first_free_port && !taken_ports_.contains(port)) break;
  }
  if (begin_serving_ && !kept_ && !servers_.empty()) kept_ = begin_serving_(executor_);
  return outcome;
}

Task<> EndpointHandle::stop(Milliseconds patience) {
  kept_ = nullptr;
  for (auto& [place, server] : servers_) server.shut_down();
  const auto end = std::chrono::steady_clock::now() + patience;
  for (auto& [place, server] : servers_) {
    const auto left = std::chrono::ceil<Milliseconds>(end - std::chrono::steady_clock::now());
    co_await server.stop(std::max(left, Milliseconds(0)));
  }
}

}  // namespace vezuz_izev
