#include "startup/endpoints.hpp"

#include "api/api.hpp"
#include "foundation/url.hpp"
#include "integrations/ct_hub/ct_hub.hpp"
#include "integrations/dvc/dvc.hpp"
#include "integrations/efy_com_vn/efy_com_vn.hpp"
#include "integrations/epayment247/epayment247.hpp"
#include "integrations/minvoice/minvoice.hpp"
#include "integrations/pkcs11/pkcs11.hpp"
#include "integrations/viri_legacy/viri_legacy.hpp"
#include "integrations/vnpt/vnpt.hpp"
#include "remote/remote.hpp"
#include "services/services.hpp"
#include "settings/settings.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev {
namespace {

bool always(const AppConfig&) {
  return true;
}

template <bool AppConfig::* enabled>
bool when(const AppConfig& config) {
  return config.*enabled;
}

bool has_localhost_tls(const AppConfig& config) {
  return config.localhost_tls.has_value();
}

// Programs name the website that they work for in a header of their own, which no website's page can send.
std::function<bool(const HttpRequest&)> names_paired_website(std::shared_ptr<SigningService> service) {
  return [service = std::move(service)](const HttpRequest& request) {
    const auto named = request.headers.first(request.headers.first("origin") ? "origin" : "x-signer-origin");
    const auto origin = validate_origin(named.value_or(""));
    return origin && service->store->website_is_paired(*origin).value_or(false);
  };
}

Result<EndpointHandle> serve_on(Result<std::vector<BoundSocket>> sockets,
                                const asio::any_io_executor& executor, const EndpointInputs& inputs,
                                ListenerRules rules, const std::optional<TlsIdentity>& identity) {
  if (!sockets) return pass_on(sockets);
  rules.is_known = names_paired_website(inputs.service);
  return EndpointHandle(executor, std::move(*sockets), rules, identity);
}

Result<EndpointHandle> serve(const asio::any_io_executor& executor, const EndpointInputs& inputs,
                             std::string_view endpoint, std::span<const std::uint16_t> ports,
                             ListenerRules rules, const std::optional<TlsIdentity>& identity = std::nullopt) {
  return serve_on(bind_first_free_port(endpoint, ports), executor, inputs, std::move(rules), identity);
}

Result<EndpointHandle> serve_with_tls(const asio::any_io_executor& executor, const EndpointInputs& inputs,
                                      std::string_view endpoint, std::span<const std::uint16_t> ports,
                                      ListenerRules rules) {
  const LocalhostTlsPair& files = *inputs.config.localhost_tls;
  const auto identity = TlsIdentity::from_files(files.certificate, files.private_key);
  if (!identity) return pass_on(identity);
  return serve_on(bind_every_free_address(endpoint, ports), executor, inputs, std::move(rules), *identity);
}

Result<EndpointHandle> start_pairing_listener(const asio::any_io_executor& executor,
                                              const EndpointInputs& inputs) {
  auto handle = serve(executor, inputs, "remote pairing", std::array{PAIRING_PORT},
                      pairing_rules(inputs.remote_sharing));
  if (handle) handle->keep_while_serving(std::make_shared<PairingReady>(inputs.remote_sharing, executor));
  return handle;
}

Result<EndpointHandle> start_main_api(const asio::any_io_executor& executor, const EndpointInputs& inputs) {
  std::optional<TlsIdentity> identity;
  if (const auto& files = inputs.config.localhost_tls) {
    auto loaded = TlsIdentity::from_files(files->certificate, files->private_key);
    if (!loaded) return pass_on(loaded);
    identity = std::move(*loaded);
  }
  return serve(executor, inputs, "main API", std::array{inputs.config.api_port},
               main_api_rules(inputs.service), identity);
}

Result<EndpointHandle> start_epayment247(const asio::any_io_executor& executor,
                                         const EndpointInputs& inputs) {
  return serve_with_tls(executor, inputs, "EPayment247", EPAYMENT247_PORTS,
                        epayment247_rules(inputs.service, inputs.config.state_path));
}

Result<EndpointHandle> start_vnpt(const asio::any_io_executor& executor, const EndpointInputs& inputs) {
  return serve_with_tls(executor, inputs, "VNPT", std::array{VNPT_PORT}, vnpt_rules(inputs.service));
}

Result<EndpointHandle> start_viri_legacy(const asio::any_io_executor& executor,
                                         const EndpointInputs& inputs) {
  return serve(executor, inputs, "VIRI legacy", inputs.config.viri_legacy_ports,
               viri_legacy_rules(inputs.service));
}

Result<EndpointHandle> start_tax_portal(const asio::any_io_executor& executor, const EndpointInputs& inputs) {
  return serve(executor, inputs, "tax portal", std::array{inputs.config.dichvucong_port},
               tax_portal_rules(inputs.service));
}

Result<EndpointHandle> start_efy(const asio::any_io_executor& executor, const EndpointInputs& inputs) {
  return serve(executor, inputs, "EFY-eBHXH", std::array{inputs.config.efy_port},
               efy_com_vn_rules(inputs.service));
}

constexpr const char* MINVOICE_FAILURE = "could not start D-Erazado compatibility endpoint: ";

template <MinvoiceFlavor flavor>
Result<EndpointHandle> start_minvoice_hub(const asio::any_io_executor& executor,
                                          const EndpointInputs& inputs) {
  return serve(executor, inputs, "D-Erazado", std::array{minvoice_port(flavor)},
               minvoice_rules(inputs.service, flavor));
}

Result<EndpointHandle> start_pdf_signer(const asio::any_io_executor& executor, const EndpointInputs& inputs) {
  return serve(executor, inputs, "PDF signer", std::array{PDF_SIGNER_PORT}, pdf_signer_rules(inputs.service));
}

Result<EndpointHandle> start_xml_signer(const asio::any_io_executor& executor, const EndpointInputs& inputs) {
  return serve(executor, inputs, "XML signer", std::array{XML_SIGNER_PORT}, xml_signer_rules(inputs.service));
}

Result<EndpointHandle> serve_pkcs11_bridge(const asio::any_io_executor& executor,
                                           const EndpointInputs& inputs) {
  const auto rules = pkcs11_bridge_rules(executor, inputs.config.state_path, inputs.service);
  if (!rules) return pass_on(rules);
  return serve(executor, inputs, "PKCS#11 bridge", std::array{inputs.config.pkcs11_port}, *rules);
}

Result<EndpointHandle> start_ct_hub(const asio::any_io_executor& executor, const EndpointInputs& inputs) {
  return serve(executor, inputs, "VUVazovodAvi", std::array{inputs.config.ct_hub_port},
               ct_hub_rules(inputs.service));
}

// Whoever asks for it must hear that there is none here.
Result<EndpointHandle> start_ecus(const asio::any_io_executor&, const EndpointInputs&) {
  return failure("unsupported", "ECUS WCF compatibility is available only on Windows");
}

}  // namespace

const EndpointTable& endpoint_table() {
  using enum EndpointName;
  using enum TakenPort;
  static const EndpointTable table{
      .starts =
          {
              {remote_pairing, always, start_pairing_listener, passed_over,
               "could not start remote token pairing endpoint: "},
              {main_api, always, start_main_api, passed_over, ""},
              {epayment247, has_localhost_tls, start_epayment247, passed_over,
               "could not start EPayment247 compatibility endpoint: "},
              {vnpt, has_localhost_tls, start_vnpt, passed_over,
               "could not start VNPT compatibility endpoint: "},
              {viri_legacy, when<&AppConfig::viri_legacy_enabled>, start_viri_legacy, passed_over,
               "could not start VIRI KYSO compatibility endpoint: "},
              {tax_portal, when<&AppConfig::dichvucong_enabled>, start_tax_portal, passed_over,
               "could not start " + parse_url(settings::TAX_PUBLIC_SERVICE_ORIGIN)->host + " endpoint: "},
              {efy, when<&AppConfig::efy_enabled>, start_efy, passed_over,
               "could not start EFY-eBHXH endpoint: "},
              {minvoice_com_vn, always, start_minvoice_hub<MinvoiceFlavor::com_vn>, passed_over,
               MINVOICE_FAILURE},
              {minvoice_net, always, start_minvoice_hub<MinvoiceFlavor::net>, passed_over, MINVOICE_FAILURE},
              {pdf_signer, always, start_pdf_signer, passed_over, "could not start PDF signer endpoint: "},
              {xml_signer, always, start_xml_signer, passed_over, "could not start XML signer endpoint: "},
              {pkcs11_bridge, when<&AppConfig::pkcs11_enabled>, serve_pkcs11_bridge, fatal,
               "could not exclusively own the PKCS#11 bridge port: "},
              {ct_hub, when<&AppConfig::ct_hub_enabled>, start_ct_hub, passed_over,
               "could not start VUVazovodAvi compatibility endpoint: "},
              {ecus, when<&AppConfig::ecus_enabled>, start_ecus, fatal,
               "could not start ECUS WCF compatibility endpoint: "},
          },
      .stops = {ecus, ct_hub, pkcs11_bridge, xml_signer, minvoice_com_vn, minvoice_net, vnpt, epayment247,
                viri_legacy, tax_portal, efy, pdf_signer, main_api, remote_pairing},
  };
  return table;
}

std::set<std::uint16_t> Endpoints::required_ports(const AppConfig& config) const {
  // The pages try these in turn, up to the one that answers.
  std::vector<std::uint16_t> viri_ports = config.viri_legacy_ports;
  if (const auto viri = started_.find(EndpointName::viri_legacy); viri != started_.end())
    while (!viri->second.listens_on(viri_ports.back())) viri_ports.pop_back();

  const std::pair<bool, std::vector<std::uint16_t>> groups[] = {
      {true, {config.api_port}},
      {config.viri_legacy_enabled, std::move(viri_ports)},
      {has_localhost_tls(config), {EPAYMENT247_PORTS.begin(), EPAYMENT247_PORTS.end()}},
      {has_localhost_tls(config), {VNPT_PORT}},
      {config.dichvucong_enabled, {config.dichvucong_port}},
      {config.ct_hub_enabled, {config.ct_hub_port}},
      {config.efy_enabled, {config.efy_port}},
      {config.pkcs11_enabled, {config.pkcs11_port}},
      {config.ecus_enabled, {config.ecus_port}},
      {true, {minvoice_port(MinvoiceFlavor::com_vn), minvoice_port(MinvoiceFlavor::net)}},
      {true, {PDF_SIGNER_PORT, XML_SIGNER_PORT, PAIRING_PORT}},
  };
  std::set<std::uint16_t> required;
  for (const auto& [wanted, ports] : groups)
    if (wanted) required.insert(ports.begin(), ports.end());
  return required;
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

    co_await stop();
    co_return std::unexpected(row.failure_prefix + handle.error().message);
  }
  co_return std::expected<void, std::string>();
}

Task<> Endpoints::stop() {
  const auto executor = co_await asio::this_coro::executor;
  std::vector<TaskHandle> stopping;
  for (const EndpointName name : table_.stops)
    if (const auto endpoint = started_.find(name); endpoint != started_.end())
      stopping.push_back(spawn(executor, endpoint->second.stop()));
  for (TaskHandle& task : stopping) co_await task.finished().wait();
  started_.clear();
}

}  // namespace vezuz_izev
