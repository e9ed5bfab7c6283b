#include "startup/listeners.hpp"

#include <fmt/format.h>

#include <algorithm>

namespace vezuz_izev {
namespace {

std::unexpected<ServiceError> no_port(std::string_view endpoint) {
  return failure("invalid_input", fmt::format("at least one {} port is required", endpoint));
}

}  // namespace

Result<std::vector<BoundSocket>> bind_every_free_address(std::string_view endpoint,
                                                         std::span<const std::uint16_t> ports) {
  std::vector<BoundSocket> sockets;
  ServiceError last_failure = no_port(endpoint).error();
  for (const std::uint16_t port : ports) {
    bool port_is_served = false;
    for (const char* address : {"::1", "127.0.0.1"}) {
      auto socket = BoundSocket::open(address, port);
      if (socket) {
        sockets.push_back(std::move(*socket));
        port_is_served = true;
        continue;
      }
      last_failure = std::move(socket.error());
      // A machine without IPv6 is served on the other address.
      if (last_failure.code != "address_in_use" && last_failure.code != "address_unavailable")
        return std::unexpected(last_failure);
    }
    if (!port_is_served && last_failure.code != "address_in_use") return std::unexpected(last_failure);
  }
  if (sockets.empty()) return std::unexpected(last_failure);
  return sockets;
}

Result<std::vector<BoundSocket>> bind_first_free_port(std::string_view endpoint,
                                                      std::span<const std::uint16_t> ports) {
  ServiceError last_failure = no_port(endpoint).error();
  for (const std::uint16_t port : ports) {
    auto socket = BoundSocket::open("127.0.0.1", port);
    if (socket) {
      std::vector<BoundSocket> sockets;
      sockets.push_back(std::move(*socket));
      return sockets;
    }
    last_failure = std::move(socket.error());
    if (last_failure.code != "address_in_use") break;
  }
  return std::unexpected(last_failure);
}

EndpointHandle::EndpointHandle(const asio::any_io_executor& executor, std::vector<BoundSocket> sockets,
                               const ListenerRules& rules, const std::optional<TlsIdentity>& identity) {
  for (BoundSocket& socket : sockets) servers_.emplace_back(executor, std::move(socket), rules, identity);
}

bool EndpointHandle::listens_on(std::uint16_t port) const {
  return std::ranges::any_of(servers_, [port](const HttpServer& server) { return server.port() == port; });
}

Task<> EndpointHandle::stop(Milliseconds patience) {
  kept_ = nullptr;
  for (HttpServer& server : servers_) server.shut_down();
  const auto end = std::chrono::steady_clock::now() + patience;
  for (HttpServer& server : servers_) {
    const auto left = std::chrono::ceil<Milliseconds>(end - std::chrono::steady_clock::now());
    co_await server.stop(std::max(left, Milliseconds(0)));
  }
}

}  // namespace vezuz_izev
