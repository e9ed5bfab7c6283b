#include "startup/endpoints.hpp"

#include <fmt/format.h>

#include <ranges>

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

// Programs name the website that they work for in a header of their own, which no website's page can send.
std::function<bool(const HttpRequest&)> names_paired_website(std::shared_ptr<SigningService> service) {
  return [service = std::move(service)](const HttpRequest& request) {
    const auto named = request.headers.first(request.headers.first("origin") ? "origin" : "x-signer-origin");
    const auto origin = validate_origin(named.value_or(""));
    return origin && service->store->website_is_paired(*origin).value_or(false);
  };
}

EndpointRow minvoice_hub(MinvoiceFlavor flavor, const EndpointInputs& inputs) {
  return {.name = "D-Erazado",
          .ports = {minvoice_port(flavor)},
          .rules = [=, service = inputs.service](auto&) { return minvoice_rules(service, flavor); },
          .failure_prefix = "could not start D-Erazado compatibility endpoint: "};
}

}  // namespace

EndpointTable endpoint_table(const EndpointInputs& inputs) {
  const auto& [config, service, sharing] = inputs;
  const auto& tls = config.localhost_tls;
  return {
      .rows =
          {
              {.name = "remote pairing",
               .ports = {PAIRING_PORT},
               .rules = [sharing](auto&) { return pairing_rules(sharing); },
               .failure_prefix = "could not start remote token pairing endpoint: ",
               .begin_serving =
                   [sharing](auto& executor) { return std::make_shared<PairingReady>(sharing, executor); }},
              {.name = "main API",
               .ports = {config.api_port},
               .rules = [service](auto&) { return main_api_rules(service); },
               .failure_prefix = "",
               .tls = tls},
              {.name = "EPayment247",
               .ports = {EPAYMENT247_PORTS.begin(), EPAYMENT247_PORTS.end()},
               .rules = [service,
                         state = config.state_path](auto&) { return epayment247_rules(service, state); },
               .failure_prefix = "could not start EPayment247 compatibility endpoint: ",
               .wanted = tls.has_value(),
               .tls = tls,
               .listening = Listening::on_every_port},
              {.name = "VNPT",
               .ports = {VNPT_PORT},
               .rules = [service](auto&) { return vnpt_rules(service); },
               .failure_prefix = "could not start VNPT compatibility endpoint: ",
               .wanted = tls.has_value(),
               .tls = tls,
               .listening = Listening::on_every_port},
              {.name = "VIRI legacy",
               .ports = config.viri_legacy_ports,
               .rules = [service](auto&) { return viri_legacy_rules(service); },
               .failure_prefix = "could not start VIRI KYSO compatibility endpoint: ",
               .wanted = config.viri_legacy_enabled},
              {.name = "tax portal",
               .ports = {config.dichvucong_port},
               .rules = [service](auto&) { return tax_portal_rules(service); },
               .failure_prefix =
                   "could not start " + parse_url(settings::TAX_PUBLIC_SERVICE_ORIGIN)->host + " endpoint: ",
               .wanted = config.dichvucong_enabled},
              {.name = "EFY-eBHXH",
               .ports = {config.efy_port},
               .rules = [service](auto&) { return efy_com_vn_rules(service); },
               .failure_prefix = "could not start EFY-eBHXH endpoint: ",
               .wanted = config.efy_enabled},
              minvoice_hub(MinvoiceFlavor::com_vn, inputs),
              minvoice_hub(MinvoiceFlavor::net, inputs),
              {.name = "PDF signer",
               .ports = {PDF_SIGNER_PORT},
               .rules = [service](auto&) { return pdf_signer_rules(service); },
               .failure_prefix = "could not start PDF signer endpoint: "},
              {.name = "XML signer",
               .ports = {XML_SIGNER_PORT},
               .rules = [service](auto&) { return xml_signer_rules(service); },
               .failure_prefix = "could not start XML signer endpoint: "},
              {.name = "PKCS#11 bridge",
               .ports = {config.pkcs11_port},
               .rules = [service, state = config.state_path](
                            auto& executor) { return pkcs11_bridge_rules(executor, state, service); },
               .failure_prefix = "could not exclusively own the PKCS#11 bridge port: ",
               .wanted = config.pkcs11_enabled,
               .taken_port = TakenPort::fatal},
              {.name = "VUVazovodAvi",
               .ports = {config.ct_hub_port},
               .rules = [service](auto&) { return ct_hub_rules(service); },
               .failure_prefix = "could not start VUVazovodAvi compatibility endpoint: ",
               .wanted = config.ct_hub_enabled},
              // Whoever asks for it must hear that there is none here.
              {.name = "ECUS",
               .ports = {config.ecus_port},
               .rules = [](auto&) -> Result<ListenerRules> {
                 return failure("unsupported", "ECUS WCF compatibility is available only on Windows");
               },
               .failure_prefix = "could not start ECUS WCF compatibility endpoint: ",
               .wanted = config.ecus_enabled},
          },
      .is_known = names_paired_website(service),
  };
}

Result<> Endpoints::start_one(const EndpointRow& row, const asio::any_io_executor& executor) {
  if (row.ports.empty())
    return failure("invalid_input", fmt::format("at least one {} port is required", row.name));
  auto rules = row.rules(executor);
  if (!rules) return pass_on(rules);
  rules->is_known = table_.is_known;

  std::optional<TlsIdentity> identity;
  if (row.tls) {
    auto loaded = TlsIdentity::from_files(row.tls->certificate, row.tls->private_key);
    if (!loaded) return pass_on(loaded);
    identity = std::move(*loaded);
  }
  EndpointHandle& endpoint = started_->endpoints.emplace_back(
      executor, row.ports, row.listening, std::move(*rules), std::move(identity), row.begin_serving);
  auto listening = endpoint.listen();
  if (!listening && listening.error().code == "address_in_use" && row.taken_port == TakenPort::awaited)
    return {};
  return listening;
}

Task<> Endpoints::keep_listening(std::weak_ptr<Started> started, Milliseconds between_tries) {
  while (true) {
    co_await sleep_for(between_tries);
    const auto kept = started.lock();
    if (!kept) co_return;
    std::lock_guard lock(kept->mutex);
    for (EndpointHandle& endpoint : kept->endpoints) std::ignore = endpoint.listen();
  }
}

Task<std::expected<void, std::string>> Endpoints::start() {
  const auto executor = co_await asio::this_coro::executor;
  for (const EndpointRow& row : table_.rows) {
    if (!row.wanted) continue;
    if (const auto started = start_one(row, executor); !started) {
      co_await stop();
      co_return std::unexpected(row.failure_prefix + started.error().message);
    }
  }
  spawn(runtime_of(executor), keep_listening(started_, between_tries_));
  co_return std::expected<void, std::string>();
}

Task<> Endpoints::stop() {
  std::vector<EndpointHandle> endpoints;
  {
    std::lock_guard lock(started_->mutex);
    endpoints.swap(started_->endpoints);
  }
  const auto executor = co_await asio::this_coro::executor;
  std::vector<TaskHandle> stopping;
  for (EndpointHandle& endpoint : std::views::reverse(endpoints))
    stopping.push_back(spawn(executor, endpoint.stop()));
  for (TaskHandle& task : stopping) co_await task.finished().wait();
}

std::set<std::uint16_t> Endpoints::taken_ports() const {
  std::lock_guard lock(started_->mutex);
  std::set<std::uint16_t> taken;
  for (const EndpointHandle& endpoint : started_->endpoints)
    taken.insert(endpoint.taken_ports().begin(), endpoint.taken_ports().end());
  return taken;
}

}  // namespace vezuz_izev
