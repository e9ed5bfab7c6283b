#include "startup/endpoints.hpp"

#include "api/api.hpp"
#include "integrations/pkcs11/pkcs11.hpp"

namespace vezuz_izev {
namespace {

bool always(const AppConfig&) {
  return true;
}

Result<EndpointHandle> start_main_api(const asio::any_io_executor& executor, const EndpointInputs& inputs) {
  std::optional<TlsIdentity> identity;
  if (const auto& files = inputs.config.localhost_tls) {
    auto loaded = TlsIdentity::from_files(files->certificate, files->private_key);
    if (!loaded) return std::unexpected(loaded.error());
    identity = std::move(*loaded);
  }
  auto sockets = bind_first_free_port("main API", std::array{inputs.config.api_port});
  if (!sockets) return std::unexpected(sockets.error());
  return EndpointHandle(executor, std::move(*sockets), main_api_rules(inputs.service), identity);
}

bool pkcs11_bridge_wanted(const AppConfig& config) {
  return config.pkcs11_enabled;
}

Result<EndpointHandle> serve_pkcs11_bridge(const asio::any_io_executor& executor,
                                           const EndpointInputs& inputs) {
  const auto rules = pkcs11_bridge_rules(executor, inputs.config.state_path, inputs.service);
  if (!rules) return std::unexpected(rules.error());
  auto sockets = bind_first_free_port("PKCS#11 bridge", std::array{inputs.config.pkcs11_port});
  if (!sockets) return std::unexpected(sockets.error());
  return EndpointHandle(executor, std::move(*sockets), *rules);
}

bool ecus_wanted(const AppConfig& config) {
  return config.ecus_enabled;
}

// Whoever asks for it must hear that there is none here.
Result<EndpointHandle> start_ecus(const asio::any_io_executor&, const EndpointInputs&) {
  return failure("unsupported", "ECUS WCF compatibility is available only on Windows");
}

}  // namespace

const EndpointTable& endpoint_table() {
  static const EndpointTable table{
      .starts = {{EndpointName::main_api, always, start_main_api, TakenPort::passed_over, "", {}},
                 {EndpointName::pkcs11_bridge,
                  pkcs11_bridge_wanted,
                  serve_pkcs11_bridge,
                  TakenPort::fatal,
                  "could not exclusively own the PKCS#11 bridge port: ",
                  {EndpointName::main_api}},
                 {EndpointName::ecus,
                  ecus_wanted,
                  start_ecus,
                  TakenPort::fatal,
                  "could not start ECUS WCF compatibility endpoint: ",
                  {EndpointName::pkcs11_bridge, EndpointName::main_api}}},
      .stops = {EndpointName::pkcs11_bridge, EndpointName::main_api},
  };
  return table;
}

Task<std::expected<void, std::string>> Endpoints::start(EndpointInputs inputs) {
  const auto executor = co_await asio::this_coro::executor;
  for (const EndpointRow& row : table_.starts) {
    if (!row.wanted(inputs.config)) continue;
    auto handle = row.start(executor, inputs);
    if (handle) {
      started_.emplace(row.name, std::move(*handle));
      continue;
    }
    if (handle.error().code == "address_in_use" && row.taken_port == TakenPort::passed_over) continue;

    co_await stop_started(row.stopped_first);
    co_return std::unexpected(std::string(row.failure_prefix) + handle.error().message);
  }
  co_return std::expected<void, std::string>();
}

Task<> Endpoints::stop() {
  co_await stop_started(table_.stops);
}

Task<> Endpoints::stop_started(std::vector<EndpointName> names) {
  for (const EndpointName name : names) {
    const auto endpoint = started_.find(name);
    if (endpoint == started_.end()) continue;
    co_await endpoint->second.stop();
    started_.erase(endpoint);
  }
}

}  // namespace vezuz_izev
