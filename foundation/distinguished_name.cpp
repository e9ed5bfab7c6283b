#include "foundation/distinguished_name.hpp"

#include <fmt/format.h>
#include <unicode/utf16.h>

#include <algorithm>

#include "foundation/der.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

// Bytes. People's names take a few hundred; what is written of one may be seven times as long, and is
// repeated.
constexpr std::size_t LONGEST_NAME = 16 << 10;

constexpr NameStyle::ShortName SHORT_NAMES[] = {{COMMON_NAME_TYPE, "CN"},
                                                {"2.5.4.4", "surname"},
                                                {"2.5.4.5", "serialNumber"},
                                                {"2.5.4.6", "C"},
                                                {"2.5.4.7", "L"},
                                                {"2.5.4.8", "ST"},
                                                {"2.5.4.9", "street"},
                                                {ORGANISATION_TYPE, "O"},
                                                {"2.5.4.11", "OU"},
                                                {"2.5.4.12", "title"},
                                                {"2.5.4.42", "givenName"},
                                                {"2.5.4.65", "pseudonym"},
                                                {"0.9.2342.19200300.100.1.1", "UID"},
                                                {"0.9.2342.19200300.100.1.25", "DC"},
                                                {"1.2.840.113549.1.9.1", "Email"}};

// Every kind of string but UniversalString, which nobody uses. All but one hold what is UTF-8 in practice.
constexpr std::uint8_t NUMERIC = 18, PRINTABLE = 19, IA5 = 22, BMP = 30;
constexpr std::uint8_t COMMON_TEXTS[] = {der::UTF8_STRING, NUMERIC, PRINTABLE, IA5};
constexpr std::uint8_t RARE_TEXTS[] = {7, 20, 21, 25, 26, 27, BMP};

bool is_common_tag(std::uint8_t tag) {
  return std::ranges::find(COMMON_TEXTS, tag) != std::end(COMMON_TEXTS);
}

bool is_text(std::uint8_t tag) {
  return is_common_tag(tag) || std::ranges::find(RARE_TEXTS, tag) != std::end(RARE_TEXTS);
}

// Two bytes a unit; an odd last one stands alone.
std::u16string utf16_units(ByteView bytes) {
  std::u16string units;
  for (std::size_t i = 0; i < bytes.size(); i += 2)
    units += static_cast<char16_t>(i + 1 < bytes.size() ? bytes[i] << 8 | bytes[i + 1] : bytes[i]);
  return units;
}

struct Reading {
  std::string text;
  bool is_damaged = false;
};

Reading read_text(const NameAttribute& attribute) {
  if (attribute.tag != BMP) return {valid_utf8(as_text(attribute.value)), !is_utf8(as_text(attribute.value))};
  Reading reading;
  const std::u16string units = utf16_units(attribute.value);
  for (std::size_t at = 0; at < units.size();) {
    char32_t character = 0;
    U16_NEXT(units, at, units.size(), character);
    const bool is_half = U16_IS_SURROGATE(character);
    reading.is_damaged |= is_half;
    append_character(reading.text, is_half ? U'\uFFFD' : character);
  }
  return reading;
}

// RFC 4514, section 2.4.
std::string escaped(std::string_view text, bool with_controls) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char character = text[i];
    const bool is_first = i == 0, is_last = i + 1 == text.size();
    if (with_controls && static_cast<unsigned char>(character) < 0x20) {
      result += fmt::format("\\{:02x}", character);
      continue;
    }
    if (std::string_view("\"+,;<>\\").contains(character) || (is_first && character == '#') ||
        ((is_first || is_last) && character == ' '))
      result += '\\';
    result += character;
  }
  return result;
}

std::string plain(const NameAttribute& attribute, bool& found_damage) {
  if (!is_text(attribute.tag)) return hex_upper(attribute.value);
  const Reading reading = read_text(attribute);
  found_damage |= reading.is_damaged;
  return reading.text;
}

std::string attribute_text(const NameAttribute& attribute, const NameStyle& style, bool& found_damage) {
  const auto short_name = std::ranges::find(style.short_names, attribute.type, &NameStyle::ShortName::type);
  const bool is_known = short_name != style.short_names.end();
  const std::string other = fmt::format(fmt::runtime(style.other_types), attribute.type);
  const std::string type = is_known ? std::string(short_name->written) : other;
  if (style.values == NameStyle::Values::plain) return type + "=" + plain(attribute, found_damage);

  const bool is_standard = style.values == NameStyle::Values::standard;
  const bool has_text = attribute.is_common_text();
  if (is_standard && !(is_known && has_text))
    return other + "=#" + hex_lower(der::value(attribute.tag, {attribute.value}));
  if (!has_text) return type + "=#" + hex_upper(attribute.value);
  return type + "=" + escaped(as_text(attribute.value), is_standard);
}

}  // namespace

const std::span<const NameStyle::ShortName> NameStyle::USUAL_SHORT_NAMES = SHORT_NAMES;

std::optional<std::string> NameAttribute::text() const {
  return is_text(tag) ? std::optional(read_text(*this).text) : std::nullopt;
}

bool NameAttribute::is_common_text() const {
  return is_common_tag(tag) && is_utf8(as_text(value));
}

std::optional<DistinguishedName> parse_name(ByteView der) {
  if (der.size() > LONGEST_NAME) return std::nullopt;
  auto relative_names = der::take(der, der::SEQUENCE);
  if (!relative_names || !der.empty()) return std::nullopt;
  DistinguishedName name;
  while (!relative_names->empty()) {
    auto attributes = der::take(*relative_names, der::SET);
    if (!attributes || attributes->empty()) return std::nullopt;
    for (bool is_first = true; !attributes->empty(); is_first = false) {
      auto attribute = der::take(*attributes, der::SEQUENCE);
      const auto type = attribute ? der::take(*attribute, der::OBJECT_IDENTIFIER) : std::nullopt;
      const auto value = type ? der::take(*attribute) : std::nullopt;
      if (!value || !attribute->empty()) return std::nullopt;
      name.push_back({der::dotted(*type), value->tag, copy_bytes(value->content), !is_first});
    }
  }
  return name;
}

std::optional<std::string> first_text(const DistinguishedName& name, std::string_view type) {
  const auto found = std::ranges::find(name, type, &NameAttribute::type);
  return found == name.end() ? std::nullopt : found->text();
}

std::string name_text(const DistinguishedName& name, const NameStyle& style) {
  bool found_damage = false;
  std::vector<std::string> relative_names;
  for (const NameAttribute& attribute : name) {
    std::string written = attribute_text(attribute, style, found_damage);
    if (attribute.joins_previous)
      relative_names.back().append(style.between_attributes).append(written);
    else
      relative_names.push_back(std::move(written));
  }
  if (found_damage && !style.damaged_name.empty()) return std::string(style.damaged_name);
  if (style.last_name_first) std::ranges::reverse(relative_names);
  return fmt::format("{}", fmt::join(relative_names, style.between_names));
}

}  // namespace vezuz_izev
