#pragma once

#include "signing/service.hpp"
#include "startup/command_line.hpp"
#include "startup/listeners.hpp"

// Everything that listens for pages and programs: what there is, in which order it comes and goes, and what a
// failure does.
namespace vezuz_izev {

enum class EndpointName { main_api, pkcs11_bridge, ecus };

struct EndpointInputs {
  AppConfig config;
  std::shared_ptr<SigningService> service;
};

enum class TakenPort {
  passed_over,  // the endpoint stays off, and nobody hears of it
  fatal,
};

struct EndpointRow {
  EndpointName name;
  bool (*wanted)(const AppConfig& config);
  Result<EndpointHandle> (*start)(const asio::any_io_executor& executor, const EndpointInputs& inputs);
  TakenPort taken_port;
  std::string_view failure_prefix;

  // What is stopped, and waited for, before the failure of this row is reported. The rest is let go
  // afterwards.
  std::vector<EndpointName> stopped_first;
};

struct EndpointTable {
  std::vector<EndpointRow> starts;  // in this order
  std::vector<EndpointName> stops;  // in this order
};

const EndpointTable& endpoint_table();

class Endpoints {
 public:
  explicit Endpoints(const EndpointTable& table = endpoint_table()) : table_(table) {}

  // Done when every endpoint answers. An error is the whole text for people.
  Task<std::expected<void, std::string>> start(EndpointInputs inputs);
  Task<> stop();

 private:
  Task<> stop_started(std::vector<EndpointName> names);

  const EndpointTable& table_;
  std::map<EndpointName, EndpointHandle> started_;
};

}  // namespace vezuz_izev
