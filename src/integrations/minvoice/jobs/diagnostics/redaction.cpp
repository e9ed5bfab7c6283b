#include "integrations/minvoice/jobs/diagnostics/redaction.hpp"

#include <algorithm>

#include "foundation/text.hpp"
#include "integrations/minvoice/log.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::size_t KEPT_CHARACTERS = 1024;

constexpr std::string_view SENSITIVE_MARKERS[] = {
    "authorization", "bearer ",       "browserinfo", "cookie", "password",
    "access_token",  "refresh_token", "\"pass\"",    "pass=",
};

bool contains_sensitive_marker(std::string_view text) {
  const std::string lower = ascii_lower(text);
  return std::ranges::any_of(SENSITIVE_MARKERS,
                             [&](std::string_view marker) { return lower.contains(marker); });
}

std::string printable_beginning(std::string_view text) {
  return std::string(shorten(printable(text), KEPT_CHARACTERS));
}

}  // namespace

std::string redact_error_message(std::string_view message) {
  const bool is_sensitive =
      message.contains('<') || message.contains('>') || contains_sensitive_marker(message);
  return is_sensitive ? "[sensitive error details redacted]" : printable_beginning(message);
}

std::string redact_entry_name(std::string_view name) {
  return contains_sensitive_marker(name) ? "[sensitive entry name redacted]" : printable_beginning(name);
}

std::string canonical_guid(std::string_view text, std::string_view otherwise) {
  const auto uuid = parse_uuid(text);
  return uuid ? format_uuid(*uuid) : std::string(otherwise);
}

}  // namespace vezuz_izev::minvoice
