#pragma once

#include <set>

#include "signing/service.hpp"
#include "startup/command_line.hpp"
#include "startup/listeners.hpp"

// Everything that listens for pages and programs: what there is, in which order it comes and goes, and what a
// failure does.
namespace vezuz_izev {

struct RemoteSharingState;

enum class EndpointName {
  remote_pairing,
  main_api,
  epayment247,
  vnpt,
  viri_legacy,
  tax_portal,
  efy,
  minvoice_com_vn,
  minvoice_net,
  pdf_signer,
  xml_signer,
  pkcs11_bridge,
  ct_hub,
  ecus,
};

struct EndpointInputs {
  AppConfig config;
  std::shared_ptr<SigningService> service;
  std::shared_ptr<RemoteSharingState> remote_sharing;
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
  std::string failure_prefix;
};

struct EndpointTable {
  std::vector<EndpointRow> starts;  // in this order
  std::vector<EndpointName> stops;  // in this order, at the end and after a failed start
};

const EndpointTable& endpoint_table();

class Endpoints {
 public:
  explicit Endpoints(const EndpointTable& table = endpoint_table()) : table_(table) {}

  // Done when every endpoint answers. An error is the whole text for people.
  Task<std::expected<void, std::string>> start(EndpointInputs inputs);
  Task<> stop();  // told in their order; they end side by side

  // Where pages and programs look for the endpoints that are wanted.
  std::set<std::uint16_t> required_ports(const AppConfig& config) const;

 private:
  const EndpointTable& table_;
  std::map<EndpointName, EndpointHandle> started_;
};

}  // namespace vezuz_izev
