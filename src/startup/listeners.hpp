#pragma once

#include <map>
#include <set>

#include "net/server.hpp"

// Where an endpoint is found, and the servers there.
namespace vezuz_izev {

enum class Listening {
  on_first_free_port,  // pages try the ports in turn, up to the one that answers
  on_every_port,       // pages call whichever they like
};

// Makes what an endpoint keeps from the moment that it can be reached until it is told to stop.
using BeginServing = std::function<std::shared_ptr<void>(const asio::any_io_executor&)>;

// One endpoint on its ports. Browsers look for `localhost` on ::1 and then on 127.0.0.1, so each port is
// served on both: who had only one of them would get what is meant for the other. Letting go of it shuts the
// servers down in the background.
class EndpointHandle {
 public:
  EndpointHandle(asio::any_io_executor executor, std::vector<std::uint16_t> ports, Listening listening,
                 ListenerRules rules, std::optional<TlsIdentity> identity, BeginServing begin_serving);

  // Serves every address that is free by now. Called again, it does so until one port is served on both: then
  // pages find us, and whoever had another port before us can start anew. Fails with the reason why a port is
  // not served on 127.0.0.1, "address_in_use" for one; without ::1 that one serves alone.
  Result<> listen();

  // Those of which other programs had an address when we last tried.
  const std::set<std::uint16_t>& taken_ports() const { return taken_ports_; }

  // Tells every server first and then waits for all; one that does not listen is ended after `patience`.
  Task<> stop(Milliseconds patience = std::chrono::seconds(2));

 private:
  bool has_port_to_itself() const;

  asio::any_io_executor executor_;
  std::vector<std::uint16_t> ports_;
  Listening listening_;
  ListenerRules rules_;
  std::optional<TlsIdentity> identity_;
  BeginServing begin_serving_;

  std::map<std::pair<std::uint16_t, std::string_view>, HttpServer> servers_;  // by port and address
  std::set<std::uint16_t> taken_ports_;
  std::shared_ptr<void> kept_;
};

}  // namespace vezuz_izev
