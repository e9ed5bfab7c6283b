#pragma once

#include <optional>
#include <string>
#include <string_view>

// Text rules of Unicode and not of a locale. All functions take and give UTF-8.
namespace vezuz_izev {

bool is_utf8(std::string_view text);
std::size_t utf8_prefix(std::string_view text);  // how many bytes from the start are UTF-8
std::string valid_utf8(std::string_view text);   // with U+FFFD in place of what is not

// Without the Unicode White_Space characters at both ends.
std::string_view trim(std::string_view text);

// The default mappings, the same under every locale.
std::string lower_case(std::string_view text);
std::string upper_case(std::string_view text);

std::string ascii_lower(std::string_view text);
std::string ascii_upper(std::string_view text);
constexpr bool is_ascii_digit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool is_ascii_letter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// The character that begins at `at`, which then moves behind it; nothing where the bytes are not UTF-8.
std::optional<char32_t> next_character(std::string_view text, std::size_t& at);
void append_character(std::string& text, char32_t character);

std::size_t character_count(std::string_view text);  // code points

// At most `characters` code points; never cuts one in half.
std::string_view shorten(std::string_view text, std::size_t characters);

}  // namespace vezuz_izev
