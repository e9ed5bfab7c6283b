#include "foundation/json.hpp"
#include "integrations/vnpt/session.hpp"
#include "integrations/vnpt/vnpt.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t VNPT_MAX_MESSAGE_BYTES = 32 << 20;

std::unexpected<HttpResponse> refuse(unsigned status, std::string_view code, std::string_view message) {
  return std::unexpected(json_response(status, write_json(JsonObject{{"code", code}, {"message", message}})));
}

// The Host is judged here and not before the routes: an unknown path is 404 under any name.
Admission admit(const HttpRequest& request) {
  if (!host_is_loopback(request, {})) return refuse(421, "InvalidHost", WRONG_HOST_MESSAGE);
  auto origin = page_origin(request.headers, LOCAL_PROGRAM_ORIGIN);
  if (!origin) return refuse(403, "OriginNotAllowed", origin.error().message);
  return std::move(*origin);
}

}  // namespace

ListenerRules vnpt_rules(std::shared_ptr<SigningService> service) {
  // No frame rules: what is no request, or comes while the person is asked, is dropped.
  Dialect dialect{
      .path = "/plugin",
      .message_limit = VNPT_MAX_MESSAGE_BYTES,
      .admit = admit,
      .answer = vnpt::answer,
  };
  return {.routes = {plug_in_route(std::move(service), std::move(dialect))},
          .not_found = not_found_response()};
}

}  // namespace vezuz_izev
