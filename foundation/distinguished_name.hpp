#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "foundation/bytes.hpp"

// Names of people and authorities in certificates.
namespace vezuz_izev {

inline constexpr std::string_view COMMON_NAME_TYPE = "2.5.4.3", ORGANISATION_TYPE = "2.5.4.10";

struct NameAttribute {
  std::string type;             // "2.5.4.3"
  std::uint8_t tag;             // of the value
  Bytes value;                  // its content, as it stands in the certificate
  bool joins_previous = false;  // stands in one relative name with the attribute before it

  // What a character string of any kind says, with U+FFFD where it is damaged; nothing for another value.
  std::optional<std::string> text() const;

  // A UTF8String, NumericString, PrintableString or IA5String, and undamaged: its value is its text.
  bool is_common_text() const;
};

using DistinguishedName = std::vector<NameAttribute>;

std::optional<DistinguishedName> parse_name(ByteView der);  // none for one above 16 KiB either

// Of the first attribute of that type.
std::optional<std::string> first_text(const DistinguishedName& name, std::string_view type);

// How a name is written in one line; the dialects differ. What is said here is the usual way.
struct NameStyle {
  struct ShortName {
    std::string_view type;
    std::string_view written;
  };
  enum class Values {
    plain,     // texts as they are, other values as upper-case hexadecimal digits of their content
    escaped,   // with backslashes; "#" before the digits, also for the rarer kinds of text
    standard,  // as RFC 4514 has it: the digits, in lower case, are those of the whole value
  };

  std::span<const ShortName> short_names = USUAL_SHORT_NAMES;
  std::string_view other_types = "OID({})";
  Values values = Values::plain;
  bool last_name_first = false;
  std::string_view between_names = ", ";
  std::string_view between_attributes = " + ";
  std::string_view damaged_name = {};  // stands for the whole name when a plain text in it is damaged

  static const std::span<const ShortName> USUAL_SHORT_NAMES;
};

std::string name_text(const DistinguishedName& name, const NameStyle& style = {});

}  // namespace vezuz_izev
