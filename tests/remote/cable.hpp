#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>

#include <thread>

#include "net/connection.hpp"

namespace vezuz_izev::testing {

// What lies between holder and requester. It carries one connection at a time, piece by piece as the pieces
// come, and can be made to fail at any of them.
class Cable {
 public:
  // For `ShareNetwork::dial`.
  auto dial() {
    return [this](std::string host, std::uint16_t port, Milliseconds limit) {
      far_port_ = port;
      return TcpConnection::open(std::move(host), near_.port(), limit);
    };
  }

  void cut_after(int pieces) { pieces_left_ = pieces; }  // the next piece is lost with its connection; once
  void stall() { stalled_ = true; }                      // this connection stays open, and carries nothing
  void hold(bool is_held) { is_held_ = is_held; }        // for now it carries nothing
  void slow_down() { is_slow_ = true; }                  // so that a large document has its sender wait
  int cuts() const { return cuts_; }
  int connections() const { return connections_; }

  // For `ShareLimits`: what a line that needs 5 seconds for a megabyte would have taken by now. However busy
  // the machine is, no time passes without what belongs to it.
  SteadyTime time() const { return SteadyTime(std::chrono::microseconds(5 * carried_)); }

 private:
  void run(const std::stop_token& stop) {
    std::vector<Descriptor> stalled;
    while (!stop.stop_requested()) {
      pollfd knock{listening_.get(), POLLIN, 0};
      if (poll(&knock, 1, 10) <= 0) continue;
      Descriptor ends[] = {Descriptor(accept(listening_.get(), nullptr, nullptr)),
                           Descriptor(socket(AF_INET, SOCK_STREAM, 0))};
      const sockaddr_in far{AF_INET, htons(far_port_), {htonl(INADDR_LOOPBACK)}};
      if (connect(ends[1].get(), reinterpret_cast<const sockaddr*>(&far), sizeof far) != 0) continue;
      ++connections_;
      const int yes = 1, room = 65536;
      for (const Descriptor& end : ends) {
        setsockopt(end.get(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
        setsockopt(end.get(), SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
      }
      while (!stop.stop_requested() && !stalled_ && carry(ends[0].get(), ends[1].get())) {
      }
      if (stalled_.exchange(false)) std::ranges::move(ends, std::back_inserter(stalled));
    }
  }

  bool carry(int holder, int requester) {
    if (is_held_) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (is_held_) return true;
    pollfd ends[] = {{holder, POLLIN, 0}, {requester, POLLIN, 0}};
    if (poll(ends, 2, 10) <= 0 || stalled_) return true;
    return (!ends[0].revents || pass_on_piece(holder, requester)) &&
           (!ends[1].revents || pass_on_piece(requester, holder));
  }

  bool pass_on_piece(int from, int to) {
    std::array<char, 65536> piece;
    const ssize_t size = recv(from, piece.data(), piece.size(), 0);
    if (size <= 0) return false;
    if (is_slow_) std::this_thread::sleep_for(std::chrono::microseconds(size / 10));
    carried_ += size;
    if (pieces_left_-- != 0)
      return send(to, piece.data(), static_cast<std::size_t>(size), MSG_NOSIGNAL) == size;
    ++cuts_;
    return false;
  }

  BoundSocket near_ = BoundSocket::open("127.0.0.1", 0).value();
  Descriptor listening_ = near_.release();
  std::atomic<std::uint16_t> far_port_ = 0;
  std::atomic<int> pieces_left_ = -1, cuts_ = 0, connections_ = 0;
  std::atomic<std::int64_t> carried_ = 0;
  std::atomic<bool> stalled_ = false, is_held_ = false, is_slow_ = false;
  std::jthread thread_{[this](const std::stop_token& stop) { run(stop); }};
};

}  // namespace vezuz_izev::testing
