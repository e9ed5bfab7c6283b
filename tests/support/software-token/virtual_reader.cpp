#include "tests/support/software-token/virtual_reader.hpp"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vezuz_izev::testing {
namespace {

using namespace std::chrono_literals;

// A card that comes back sooner is taken for an empty slot.
constexpr auto SHORTEST_ABSENCE = 700ms;
constexpr auto BETWEEN_CALLS = 100ms;

// Fails a power-up. An empty one would say that the card is gone.
const Bytes NO_ATR(64);

// What the daemon says in a message of a single byte.
enum Control : std::uint8_t { POWER_OFF = 0, POWER_ON = 1, RESET = 2, TELL_ATR = 4 };

int connect_to(std::uint16_t port) {
  const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return socket;
  ::close(socket);
  return -1;
}

bool receive(int socket, std::span<std::uint8_t> target) {
  while (!target.empty()) {
    // Without it the daemon waits 40 ms for each acknowledgement. The kernel forgets the wish after a while.
    const int at_once = 1;
    ::setsockopt(socket, IPPROTO_TCP, TCP_QUICKACK, &at_once, sizeof at_once);
    const ssize_t count = ::recv(socket, target.data(), target.size(), 0);
    if (count <= 0) return false;
    target = target.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

bool send_message(int socket, ByteView message) {
  Bytes frame{static_cast<std::uint8_t>(message.size() >> 8), static_cast<std::uint8_t>(message.size())};
  frame.insert(frame.end(), message.begin(), message.end());
  return ::send(socket, frame.data(), frame.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(frame.size());
}

}  // namespace

VirtualReader::VirtualReader(PlayedCard& card, std::uint16_t port)
    : card_(card), port_(port), thread_([this] { run(); }) {}

VirtualReader::~VirtualReader() {
  remove();
  {
    std::lock_guard lock(mutex_);
    ending_ = true;
  }
  changed_.notify_all();
  thread_.join();
}

void VirtualReader::insert() {
  {
    std::lock_guard lock(mutex_);
    inserted_ = true;
  }
  changed_.notify_all();
}

void VirtualReader::remove() {
  {
    std::lock_guard lock(mutex_);
    if (inserted_) removed_at_ = Clock::now();
    inserted_ = powered_ = false;
    if (socket_ >= 0) ::shutdown(socket_, SHUT_RDWR);
  }
  changed_.notify_all();
}

bool VirtualReader::inserted() const {
  std::lock_guard lock(mutex_);
  return inserted_;
}

bool VirtualReader::wait_until_powered(std::chrono::milliseconds patience) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, patience, [this] { return powered_; });
}

void VirtualReader::run() {
  std::unique_lock lock(mutex_);
  while (!ending_) {
    changed_.wait(lock, [this] { return inserted_ || ending_; });
    if (changed_.wait_until(lock, removed_at_ + SHORTEST_ABSENCE, [this] { return !inserted_ || ending_; }))
      continue;
    socket_ = connect_to(port_);
    if (socket_ < 0) {
      changed_.wait_for(lock, BETWEEN_CALLS, [this] { return !inserted_ || ending_; });
      continue;
    }
    const int socket = socket_;
    lock.unlock();
    serve(socket);
    lock.lock();
    ::close(std::exchange(socket_, -1));
    powered_ = false;
    card_.reset();
  }
}

void VirtualReader::serve(int socket) {
  std::uint8_t size[2];
  while (receive(socket, size)) {
    Bytes message(static_cast<std::size_t>(size[0] << 8 | size[1]));
    if (!receive(socket, message)) return;
    if (message.size() != 1) {
      const Bytes answer = card_.transmit(message);
      if (!inserted() || !send_message(socket, answer)) return;
      continue;
    }
    if (message[0] == TELL_ATR) {
      const Bytes atr = card_.atr();
      if (!send_message(socket, atr.empty() ? NO_ATR : atr)) return;
      continue;
    }
    card_.reset();
    {
      std::lock_guard lock(mutex_);
      powered_ = inserted_ && message[0] != POWER_OFF;
    }
    changed_.notify_all();
  }
}

}  // namespace vezuz_izev::testing
