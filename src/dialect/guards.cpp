#include "dialect/guards.hpp"

#include "foundation/json.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev {

Result<std::string> page_origin(const HttpHeaders& headers, std::string_view when_missing) {
  const auto header = headers.first("origin");
  if (!header) return std::string(when_missing);
  return validate_origin(is_visible_ascii(*header) ? *header : "");
}

HttpResponse error_response(unsigned status, const ServiceError& error) {
  const JsonObject record{{"code", error.code}, {"message", error.message}};
  return json_response(status, write_json(JsonObject{{"error", record}}));
}

HttpResponse wrong_host_response() {
  return error_response(421, {"invalid_host", std::string(WRONG_HOST_MESSAGE)});
}

HttpResponse not_found_response() {
  return error_response(404, {"not_found", "not found"});
}

HttpResponse plug_in_refusal(unsigned status, std::string_view code, std::string_view message) {
  return json_response(status,
                       write_json(JsonObject{{"code", code}, {"message", message}, {"status", false}}));
}

}  // namespace vezuz_izev
