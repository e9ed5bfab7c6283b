#include "dialect/guards.hpp"

#include "foundation/json.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev {
namespace {

HttpResponse router_error(unsigned status, std::string_view code, std::string_view message) {
  const JsonObject error{{"code", code}, {"message", message}};
  return json_response(status, write_json(JsonObject{{"error", error}}));
}

}  // namespace

Result<std::string> page_origin(const HttpHeaders& headers, std::string_view when_missing) {
  const auto header = headers.first("origin");
  if (!header) return std::string(when_missing);
  return validate_origin(is_visible_ascii(*header) ? *header : "");
}

HttpResponse wrong_host_response() {
  return router_error(421, "invalid_host", WRONG_HOST_MESSAGE);
}

HttpResponse not_found_response() {
  return router_error(404, "not_found", "not found");
}

HttpResponse plug_in_refusal(unsigned status, std::string_view code, std::string_view message) {
  return json_response(status,
                       write_json(JsonObject{{"code", code}, {"message", message}, {"status", false}}));
}

}  // namespace vezuz_izev
