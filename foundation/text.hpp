#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Text rules of Unicode and not of a locale. All functions take and give UTF-8.
namespace vezuz_izev {

bool is_utf8(std::string_view text);
std::size_t utf8_prefix(std::string_view text);  // how many bytes from the start are UTF-8
std::string valid_utf8(std::string_view text);   // with U+FFFD in place of what is not

// Without the Unicode White_Space characters at both ends.
std::string_view trim(std::string_view text);
std::vector<std::string_view> split_words(std::string_view text);  // at runs of the same characters

// The pieces between separators, empty ones too.
std::vector<std::string_view> split(std::string_view text, char separator);

bool has_control_character(std::string_view text);  // below U+0020, or U+007F to U+009F

// 1 to `longest` ASCII letters, digits, ".", "_", ":" or "-": how other programs may name their requests.
bool is_identifier(std::string_view text, std::size_t longest = 128);

// The default mappings, the same under every locale.
std::string lower_case(std::string_view text);
std::string upper_case(std::string_view text);

std::string ascii_lower(std::string_view text);
std::string ascii_upper(std::string_view text);
bool equal_ignoring_ascii_case(std::string_view left, std::string_view right);
constexpr bool is_ascii_digit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool is_ascii_letter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Decimal digits, which one "+" may precede; nothing where more stands there, or the number does not fit.
template <std::unsigned_integral Number>
std::optional<Number> parse_decimal(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  Number number = 0;
  const auto [read_until, error] = std::from_chars(text.begin(), text.end(), number);
  if (error != std::errc() || read_until != text.end()) return std::nullopt;
  return number;
}

// The character that begins at `at`, which then moves behind it; nothing where the bytes are not UTF-8.
std::optional<char32_t> next_character(std::string_view text, std::size_t& at);
void append_character(std::string& text, char32_t character);

std::size_t character_count(std::string_view text);  // code points

// At most `characters` code points; never cuts one in half.
std::string_view shorten(std::string_view text, std::size_t characters);

}  // namespace vezuz_izev
