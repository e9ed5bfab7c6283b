#include "foundation/json.hpp"
#include "integrations/efy_com_vn/efy_com_vn.hpp"
#include "integrations/efy_com_vn/session.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

using settings::EFY_PORTAL_ORIGIN;

// The largest PDF in Base64, and 2 MiB for all around it.
constexpr std::size_t EFY_MAX_REQUEST_BYTES = 37'049'685;

HttpResponse refusal(unsigned status, std::string_view description) {
  return json_response(status, write_json(JsonObject{{"Description", description}, {"Status", "error"}}));
}

// Byte for byte: no other spelling of the portal's origin passes, and no second header.
Admission admit(const HttpRequest& request) {
  if (request.headers.count("origin") != 1 || request.headers.first("origin") != EFY_PORTAL_ORIGIN)
    return std::unexpected(text_response(403, "Origin is not allowed"));
  return std::string(EFY_PORTAL_ORIGIN);
}

}  // namespace

ListenerRules efy_com_vn_rules(std::shared_ptr<SigningService> service) {
  Dialect dialect{
      .path = "/",
      .message_limit = EFY_MAX_REQUEST_BYTES,
      .admit = admit,
      .handshake_headers = {{"access-control-allow-origin", std::string(EFY_PORTAL_ORIGIN)},
                            {"access-control-allow-private-network", "true"}},
      .answer = efy_com_vn::answer,
      .binary_frame = efy_com_vn::refuse_binary,
      .text_during_wait = efy_com_vn::refuse_as_busy,
      .binary_during_wait = efy_com_vn::refuse_as_busy,
  };
  return {.host = HostRule{.refusal = refusal(421, "Invalid Host")},
          .routes = {plug_in_route(std::move(service), std::move(dialect))},
          .not_found = refusal(404, "Not found")};
}

}  // namespace vezuz_izev
