#pragma once

#include <span>

#include "net/server.hpp"

// Sockets for the endpoints, and the servers on them.
namespace vezuz_izev {

// For dialects whose pages try every address: the IPv6 loopback address, then the IPv4 one, of each port in
// turn. Takes all that are free; fails with "address_in_use" when none is. `endpoint` names it in the message
// about an empty list.
Result<std::vector<BoundSocket>> bind_every_free_address(std::string_view endpoint,
                                                         std::span<const std::uint16_t> ports);

// For dialects whose pages look for the one port that answers: the first free port, on 127.0.0.1 only.
Result<std::vector<BoundSocket>> bind_first_free_port(std::string_view endpoint,
                                                      std::span<const std::uint16_t> ports);

// The servers of one endpoint, one for each of its sockets. Letting go of them shuts them down in the
// background.
class EndpointHandle {
 public:
  EndpointHandle(const asio::any_io_executor& executor, std::vector<BoundSocket> sockets,
                 const ListenerRules& rules, const std::optional<TlsIdentity>& identity = std::nullopt);

  bool listens_on(std::uint16_t port) const;

  // Let go when the endpoint is told to stop, before anything is waited for.
  void keep_while_serving(std::shared_ptr<void> kept) { kept_ = std::move(kept); }

  // Tells every server first and then waits for all; one that does not listen is ended after `patience`.
  Task<> stop(Milliseconds patience = std::chrono::seconds(2));

 private:
  std::vector<HttpServer> servers_;
  std::shared_ptr<void> kept_;
};

}  // namespace vezuz_izev
