#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include <chrono>
#include <string>
#include <string_view>

#include "foundation/descriptor.hpp"

namespace vezuz_izev::testing {

// A client that sends exactly what it is told, and reads what comes.
class RawClient {
 public:
  RawClient() : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {}
  explicit RawClient(std::uint16_t port) : RawClient() { connect(port); }

  void connect(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    connected_ = ::connect(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  }

  bool connected() const { return connected_; }
  void leave() { socket_.close(); }

  // The server sees a client that has left, and what it does then can still be read.
  RawClient& stop_sending() {
    ::shutdown(socket_.get(), SHUT_WR);
    return *this;
  }

  RawClient& send(std::string_view text) {
    while (!text.empty()) {
      const ssize_t sent = ::send(socket_.get(), text.data(), text.size(), MSG_NOSIGNAL);
      if (sent <= 0) break;
      text.remove_prefix(static_cast<std::size_t>(sent));
    }
    return *this;
  }

  // Up to and with `end`; all that comes when the connection closes, the time is over, or `end` is empty.
  std::string read(std::string_view end = "", std::chrono::milliseconds limit = std::chrono::seconds(30)) {
    const auto deadline = std::chrono::steady_clock::now() + limit;
    std::string text;
    while (end.empty() || !text.ends_with(end)) {
      const auto left =
          std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
      pollfd event{socket_.get(), POLLIN, 0};
      if (left.count() <= 0 || poll(&event, 1, static_cast<int>(left.count())) <= 0) break;
      char block[4096];
      const ssize_t size = recv(socket_.get(), block, end.empty() ? sizeof block : 1, 0);
      closed_ = size == 0;
      reset_ = size < 0;
      if (size <= 0) break;
      text.append(block, static_cast<std::size_t>(size));
    }
    return text;
  }

  bool closed() const { return closed_; }  // the last read met the end
  bool reset() const { return reset_; }

 private:
  Descriptor socket_;
  bool connected_ = false, closed_ = false, reset_ = false;
};

// One request on a connection of its own, and the whole reply without the date.
inline std::string reply_to(std::uint16_t port, std::string_view request) {
  RawClient client(port);
  std::string reply = client.send(request).read();
  if (const std::size_t date = reply.find("date: "); date != reply.npos)
    reply.erase(date, reply.find('\n', date) + 1 - date);
  return reply;
}

}  // namespace vezuz_izev::testing
