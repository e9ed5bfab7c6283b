#include "services/signer_headers.hpp"

#include <fmt/format.h>

#include "foundation/text.hpp"
#include "foundation/url.hpp"

namespace vezuz_izev::services {
namespace {

constexpr std::size_t LONGEST_ORIGIN = 512;
constexpr std::size_t LONGEST_FILE_NAME = 255;  // in characters
constexpr std::size_t LONGEST_DESCRIPTION = 1024;
constexpr std::string_view ENCODED = "UTF-8''";
constexpr std::string_view FILE_NAME = "x-signer-file-name";

std::optional<std::string_view> visible_value(const HttpHeaders& headers, std::string_view name) {
  const auto value = headers.first(name);
  return value && is_visible_ascii(*value) ? value : std::nullopt;
}

std::optional<std::string> decode_signer_header_text(std::string_view value, std::size_t max_characters) {
  std::string text =
      value.starts_with(ENCODED) ? percent_decode(value.substr(ENCODED.size())) : std::string(value);
  if (!is_utf8(text) || character_count(text) > max_characters) return std::nullopt;
  return text;
}

}  // namespace

Outcome<std::string> read_signer_origin(const ServiceFacts& facts, const HttpHeaders& headers) {
  const auto invalid = [&](std::string message) {
    return refuse(facts.invalid_origin_status, {"invalid_origin", std::move(message)});
  };
  const auto value = visible_value(headers, headers.first("origin") ? "origin" : "x-signer-origin");
  if (!value || value->empty() || value->size() > LONGEST_ORIGIN)
    return invalid("Origin or X-Signer-Origin is required");
  const auto url = parse_url(*value);
  if (!url) return invalid("origin is not a valid absolute URL");
  const bool is_bare = !url->has_credentials && url->path == "/" && !url->query && !url->fragment;
  if (!is_bare || (url->scheme != "http" && url->scheme != "https"))
    return invalid("origin must contain only an http(s) scheme, host and optional port");
  return url->origin();
}

Outcome<std::string> read_signer_file_name(const HttpHeaders& headers) {
  const std::string_view value = visible_value(headers, FILE_NAME).value_or("");
  auto name = decode_signer_header_text(value, LONGEST_FILE_NAME);
  if (value.empty() || !name)
    return refuse(400, {"invalid_file_name", fmt::format("{} is required and must be at most {} characters",
                                                         FILE_NAME, LONGEST_FILE_NAME)});
  if (has_control_character(*name))
    return refuse(400, {"invalid_file_name", "X-Signer-File-Name contains control characters"});
  return std::move(*name);
}

std::string read_signer_token_id(const ServiceFacts& facts, const HttpHeaders& headers) {
  const std::string_view value = visible_value(headers, "x-signer-token-id").value_or("");
  return std::string(value.size() <= facts.longest_token_id ? value : "");
}

std::optional<std::string> read_signer_description(const HttpHeaders& headers) {
  const auto value = visible_value(headers, "x-signer-description");
  return value ? decode_signer_header_text(*value, LONGEST_DESCRIPTION) : std::nullopt;
}

bool has_plain_json_content_type(const HttpHeaders& headers) {
  const std::string value = ascii_lower(visible_value(headers, "content-type").value_or(""));
  return value == "application/json" || value.starts_with("application/json;");
}

}  // namespace vezuz_izev::services
