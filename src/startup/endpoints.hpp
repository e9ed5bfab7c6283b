#pragma once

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

// What is done while another program has the port on 127.0.0.1.
enum class TakenPort {
  awaited,  // the window names who has it
  fatal,    // the agent does not start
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
  TakenPort taken_port = TakenPort::awaited;
  BeginServing begin_serving = nullptr;
};

struct EndpointTable {
  std::vector<EndpointRow> rows;  // in the order of their start
  std::function<bool(const HttpRequest&)> is_known = nullptr;
};

EndpointTable endpoint_table(const EndpointInputs& inputs);

class Endpoints {
 public:
  explicit Endpoints(EndpointTable table, Milliseconds between_tries = std::chrono::seconds(2))
      : table_(std::move(table)), between_tries_(between_tries) {}

  // Done when the endpoints answer wherever nobody else does. From then on, one that has no port to itself
  // takes what others had as soon as it is free. An error is the whole text for people.
  Task<std::expected<void, std::string>> start();
  Task<> stop();  // the last one is told first; they end side by side

  // Those that other programs had when we last tried.
  std::set<std::uint16_t> taken_ports() const;

 private:
  struct Started {
    std::mutex mutex;
    std::vector<EndpointHandle> endpoints;
  };
  static Task<> keep_listening(std::weak_ptr<Started> started, Milliseconds between_tries);
  Result<> start_one(const EndpointRow& row, const asio::any_io_executor& executor);

  EndpointTable table_;
  Milliseconds between_tries_;
  std::shared_ptr<Started> started_ = std::make_shared<Started>();
};

}  // namespace vezuz_izev
