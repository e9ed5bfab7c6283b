#include "net/json_body.hpp"

#include <fmt/format.h>

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

bool is_token(std::string_view text) {
  return std::ranges::all_of(text, [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || std::string_view("!#$%&'*+-.^_`|~").contains(c);
  });
}

bool declares_json(const HttpHeaders& headers) {
  constexpr std::string_view APPLICATION = "application/";
  const std::string_view value = headers.first("content-type").value_or("");
  const std::string type = ascii_lower(trim(value.substr(0, value.find(';'))));
  if (!is_visible_ascii(value) || !type.starts_with(APPLICATION)) return false;
  const std::string subtype = type.substr(APPLICATION.size());
  return is_token(subtype) && (subtype == "json" || subtype.ends_with("+json"));
}

}  // namespace

Result<Json> parse_json_body(const HttpRequest& request) {
  if (!declares_json(request.headers))
    return failure("invalid_json", "Expected request with `Content-Type: application/json`");
  if (request.body_too_large)
    return failure("invalid_json", "Failed to buffer the request body: length limit exceeded");
  auto value = parse_json(request.body);
  if (!value) return std::unexpected(json_body_error(value.error(), request.body));
  return std::move(*value);
}

ServiceError json_body_error(const JsonFault& fault, std::string_view body) {
  const char* const step = fault.kind == JsonFault::Kind::syntax
                               ? "Failed to parse the request body as JSON"
                               : "Failed to deserialize the JSON body into the target type";
  const std::string path = fault.path.empty() ? "" : fault.path + ": ";
  return service_error("invalid_json", fmt::format("{}: {}{}", step, path, fault.with_place(body)));
}

}  // namespace vezuz_izev
