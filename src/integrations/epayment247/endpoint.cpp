#include <fmt/format.h>

#include "integrations/epayment247/epayment247.hpp"
#include "integrations/epayment247/session.hpp"
#include "settings/settings.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t EPAYMENT247_MAX_MESSAGE_BYTES = 16 << 20;
constexpr const char* KEY_FOLDER = "epayment247-legacy-keys";

std::string_view host_of(std::string_view origin) {
  return origin.substr(origin.find("//") + 2);
}

// The Host is judged here and not before the routes: an unknown path is 404 under any name.
Admission admit(const HttpRequest& request) {
  if (!host_is_loopback(request, {}))
    return std::unexpected(plug_in_refusal(421, "InvalidHost", WRONG_HOST_MESSAGE));
  auto origin = page_origin(request.headers, LOCAL_PROGRAM_ORIGIN);
  if (!origin) return std::unexpected(plug_in_refusal(403, "OriginNotAllowed", origin.error().message));
  if (is_epayment247_origin(*origin)) return std::move(*origin);
  // The sentence names fewer websites than are let in.
  const std::string message =
      fmt::format("EPayment247 endpoint accepts {}, {}, or local loopback origins",
                  host_of(settings::CUSTOMS_PAYMENT_ORIGIN), host_of(settings::MAKER_SUBDOMAINS));
  return std::unexpected(plug_in_refusal(403, "OriginNotAllowed", message));
}

}  // namespace

ListenerRules epayment247_rules(std::shared_ptr<SigningService> service,
                                const std::filesystem::path& state_path) {
  const auto state_folder = state_path.has_parent_path() ? state_path.parent_path() : ".";
  const auto keys = std::make_shared<epayment247::EpaymentLegacyKeyStore>(state_folder / KEY_FOLDER);
  // No frame rules: what is no request, or comes while a certificate is chosen, is dropped.
  Dialect dialect{
      .path = "/cmcplugin",
      .message_limit = EPAYMENT247_MAX_MESSAGE_BYTES,
      .admit = admit,
      .answer = std::bind_front(epayment247::answer, keys),
  };
  return {.routes = {plug_in_route(std::move(service), std::move(dialect))},
          .not_found = not_found_response()};
}

}  // namespace vezuz_izev
