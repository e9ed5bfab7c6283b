#pragma once

#include <string>
#include <string_view>

// What may be kept of a text that the service has written: in a bundle, which people pass on, and in the log.
namespace vezuz_izev::minvoice {

// Nothing of a message with markup or a word such as "password"; else its printable beginning.
std::string redact_error_message(std::string_view message);
std::string redact_entry_name(std::string_view name);

// A UUID in its usual form, or `otherwise`.
std::string canonical_guid(std::string_view text, std::string_view otherwise);

}  // namespace vezuz_izev::minvoice
