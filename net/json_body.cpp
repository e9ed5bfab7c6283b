#include "net/json_body.hpp"

#include <fmt/format.h>

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

// These three take what they name off the front of `text`, if it stands there.
bool take(std::string_view& text, char character) {
  if (!text.starts_with(character)) return false;
  text.remove_prefix(1);
  return true;
}

std::string_view take_token(std::string_view& text) {
  const auto end = std::ranges::find_if_not(text, [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || std::string_view("!#$%&'*+-.^_`|~").contains(c);
  });
  const std::string_view token(text.begin(), end);
  text.remove_prefix(token.size());
  return token;
}

bool take_quoted(std::string_view& text) {
  if (!take(text, '"')) return false;
  while (!text.empty() && text.front() != '"')
    text.remove_prefix(text.starts_with('\\') && text.size() > 1 ? 2 : 1);
  return take(text, '"');
}

bool are_parameters(std::string_view text) {
  while (take(text, ';')) {
    text = trim(text);
    if (text.empty()) break;
    if (take_token(text).empty() || !take(text, '=')) return false;
    if (text.starts_with('"') ? !take_quoted(text) : take_token(text).empty()) return false;
  }
  return text.empty();
}

bool declares_json(const HttpHeaders& headers) {
  const std::string value = ascii_lower(headers.first("content-type").value_or(""));
  std::string_view rest = value;
  if (!is_visible_ascii(value) || take_token(rest) != "application" || !take(rest, '/')) return false;
  const std::string_view subtype = take_token(rest);
  return (subtype == "json" || subtype.ends_with("+json")) && are_parameters(rest);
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
