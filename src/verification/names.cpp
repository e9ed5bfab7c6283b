#include "verification/names.hpp"

#include <set>

#include "foundation/der.hpp"
#include "foundation/distinguished_name.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::verification {
namespace {

constexpr std::uint8_t PRINTABLE = 19, IA5 = 22, VISIBLE = 26, BMP = 30;

constexpr NameStyle::ShortName UPPER_CASE_NAMES[] = {{"2.5.4.3", "CN"},
                                                     {"2.5.4.4", "SN"},
                                                     {"2.5.4.5", "SERIALNUMBER"},
                                                     {"2.5.4.6", "C"},
                                                     {"2.5.4.7", "L"},
                                                     {"2.5.4.8", "ST"},
                                                     {"2.5.4.9", "STREET"},
                                                     {"2.5.4.10", "O"},
                                                     {"2.5.4.11", "OU"},
                                                     {"2.5.4.12", "TITLE"},
                                                     {"2.5.4.42", "GIVENNAME"},
                                                     {"2.5.4.65", "PSEUDONYM"},
                                                     {"0.9.2342.19200300.100.1.1", "UID"},
                                                     {"0.9.2342.19200300.100.1.25", "DC"},
                                                     {"1.2.840.113549.1.9.1", "EMAIL"}};

bool is_ucs2(ByteView units) {
  for (std::size_t at = 0; at < units.size(); at += 2)
    if (units[at] >= 0xD8 && units[at] <= 0xDF) return false;
  return units.size() % 2 == 0;
}

std::optional<std::string> comparable_text(const NameAttribute& attribute) {
  const std::uint8_t tag = attribute.tag;
  if (tag == BMP) return is_ucs2(attribute.value) ? attribute.text() : std::nullopt;
  if (tag != der::UTF8_STRING && tag != PRINTABLE && tag != IA5 && tag != VISIBLE) return std::nullopt;
  return std::string(as_text(attribute.value));
}

std::string folded(std::string_view text) {
  std::string result;
  for (const char character : text)
    if (character != ' ' || !(result.empty() || result.ends_with(' '))) result += character;
  if (result.ends_with(' ')) result.pop_back();
  return ascii_lower(result);
}

std::string attribute_key(const NameAttribute& attribute) {
  const auto text = comparable_text(attribute);
  const Bytes value = text ? der::value(der::UTF8_STRING, {as_bytes(folded(*text))})
                           : der::value(attribute.tag, {attribute.value});
  return attribute.type + '=' + std::string(as_text(value));
}

}  // namespace

NameKey name_key(ByteView name) {
  const auto attributes = parse_name(name);
  if (!attributes) return sha256(name);

  std::vector<std::set<std::string>> relative_names;
  for (const NameAttribute& attribute : *attributes) {
    if (!attribute.joins_previous) relative_names.emplace_back();
    relative_names.back().insert(attribute_key(attribute));
  }
  std::string whole;
  for (const auto& keys : relative_names) {
    whole += ',';
    for (const std::string& key : keys) whole += key;
  }
  return sha256(as_bytes(whole));
}

std::string summary_name(ByteView name) {
  return name_text(parse_name(name).value(), {.damaged_name = "<X509Error: Invalid X.509 name>"});
}

std::string path_name(ByteView name) {
  return name_text(parse_name(name).value(), {.short_names = UPPER_CASE_NAMES,
                                              .other_types = "{}",
                                              .values = NameStyle::Values::standard,
                                              .last_name_first = true,
                                              .between_names = ",",
                                              .between_attributes = "+"});
}

}  // namespace vezuz_izev::verification
