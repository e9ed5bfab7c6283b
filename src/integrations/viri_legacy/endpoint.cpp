#include "integrations/viri_legacy/session.hpp"
#include "integrations/viri_legacy/viri_legacy.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t VIRI_MAX_MESSAGE_BYTES = 16 << 10;

std::unexpected<HttpResponse> refuse_origin(std::string_view message) {
  return std::unexpected(plug_in_refusal(403, "OriginNotAllowed", message));
}

Admission admit(const HttpRequest& request) {
  const auto header = request.headers.first("origin");
  if (!header || !is_visible_ascii(*header))
    return refuse_origin("VIRI browser WebSocket requests must include an Origin header");
  auto origin = validate_origin(*header);
  if (!origin) return refuse_origin(origin.error().message);
  // The header as it was written: its canonical form has lost a ":443".
  if (auto allowed = viri_origin_allowed(*header); !allowed) return refuse_origin(allowed.error().message);
  return std::move(*origin);
}

}  // namespace

ListenerRules viri_legacy_rules(std::shared_ptr<SigningService> service) {
  Dialect dialect{
      .path = "/plugin",
      .message_limit = VIRI_MAX_MESSAGE_BYTES,
      .admit = admit,
      .answer = viri_legacy::answer,
      .binary_frame = viri_legacy::refuse_binary,
      .text_during_wait = viri_legacy::refuse_as_busy,
      .binary_during_wait = viri_legacy::refuse_binary,
  };
  return {.host = HostRule{.refusal = wrong_host_response()},
          .routes = {plug_in_route(std::move(service), std::move(dialect))},
          .not_found = not_found_response()};
}

}  // namespace vezuz_izev
