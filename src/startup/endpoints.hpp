#pragma once

#include <set>

#include "signing/service.hpp"
#include "startup/command_line.hpp"
#include "startup/listeners.hpp"

// Everything that listens for pages and programs: what there is, in which order it comes and goes, and what a
// failure does.
namespace vezuz_izev {

struct RemoteSharingState;

struct EndpointInputs {
  AppConfig config;
  std::shared_ptr<SigningService> service;
  std::shared_ptr<RemoteSharingState> remote_sharing;
};

enum class Listening {
  on_first_free_port,     // pages try the ports in turn, up to the one that answers
  on_every_free_address,  // pages call whichever they like
};

enum class TakenPort {
  passed_over,  // the endpoint stays off, and the window names who has the port
  fatal,
};

// All that makes an endpoint.
struct EndpointRow {
  std::string_view name;
  std::vector<std::uint16_t> ports;
  std::function<Result<ListenerRules>(const asio::any_io_executor&)> rules;
  std::string failure_prefix;
  bool wanted = true;
  std::optional<LocalhostTlsPair> tls = std::nullopt;
  Listening listening = Listening::on_first_free_port;
  TakenPort taken_port = TakenPort::passed_over;
  std::function<std::shared_ptr<void>(const asio::any_io_executor&)> kept_while_serving = nullptr;
};

struct EndpointTable {
  std::vector<EndpointRow> rows;  // in the order of their start
  std::function<bool(const HttpRequest&)> is_known = nullptr;
};

EndpointTable endpoint_table(const EndpointInputs& inputs);

class Endpoints {
 public:
  explicit Endpoints(EndpointTable table) : table_(std::move(table)) {}

  // Done when every endpoint answers. An error is the whole text for people.
  Task<std::expected<void, std::string>> start();
  Task<> stop();  // the last one is told first; they end side by side

  // Where pages and programs look for the endpoints that are wanted.
  std::set<std::uint16_t> required_ports() const;

 private:
  EndpointTable table_;
  std::map<const EndpointRow*, EndpointHandle> started_;
};

}  // namespace vezuz_izev
