#include "foundation/text.hpp"

#include <unicode/ucasemap.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>

namespace vezuz_izev {
namespace {

using CaseMapping = decltype(ucasemap_utf8ToLower);

std::string map_case(std::string_view text, CaseMapping* mapping) {
  UErrorCode status = U_ZERO_ERROR;
  // Never closed: the PKCS#11 module is still called while its program ends.
  static const UCaseMap* const root = ucasemap_open("", 0, &status);
  if (!root) throw std::bad_alloc();
  std::string mapped(text.size(), '\0');
  while (true) {
    status = U_ZERO_ERROR;
    const auto size = mapping(root, mapped.data(), static_cast<std::int32_t>(mapped.size()), text.data(),
                              static_cast<std::int32_t>(text.size()), &status);
    mapped.resize(static_cast<std::size_t>(size));
    if (status != U_BUFFER_OVERFLOW_ERROR) return mapped;
  }
}

std::size_t ascii_run(std::string_view text) {
  constexpr std::uint64_t HIGH_BITS = 0x8080808080808080;
  std::size_t size = 0;
  std::uint64_t words[4];
  while (size + sizeof words <= text.size()) {
    std::memcpy(words, text.data() + size, sizeof words);
    if ((words[0] | words[1] | words[2] | words[3]) & HIGH_BITS) break;
    size += sizeof words;
  }
  while (size < text.size() && static_cast<signed char>(text[size]) >= 0) ++size;
  return size;
}

bool continues_character(char byte) {
  return (byte & 0xC0) == 0x80;
}

UChar32 decode(std::string_view text, std::size_t& at) {  // negative where the bytes are not UTF-8
  UChar32 character;
  U8_NEXT(text, at, text.size(), character);  // NOLINT(bugprone-inc-dec-in-conditions)
  return character;
}

bool is_white_space(std::optional<char32_t> character) {
  return character && u_isUWhiteSpace(static_cast<UChar32>(*character));
}

}  // namespace

bool is_utf8(std::string_view text) {
  return utf8_prefix(text) == text.size();
}

std::string valid_utf8(std::string_view text) {
  std::string valid;
  while (true) {
    std::size_t at = utf8_prefix(text);
    valid += text.substr(0, at);
    if (at == text.size()) return valid;
    decode(text, at);
    valid += "\uFFFD";
    text.remove_prefix(at);
  }
}

std::size_t utf8_prefix(std::string_view text) {
  std::size_t at = 0;
  while ((at += ascii_run(text.substr(at))) < text.size()) {
    const std::size_t start = at;
    if (decode(text, at) < 0) return start;
  }
  return at;
}

std::string_view trim(std::string_view text) {
  while (!text.empty()) {
    std::size_t end = 0;
    if (!is_white_space(next_character(text, end))) break;
    text.remove_prefix(end);
  }
  while (!text.empty()) {
    std::size_t last = text.size() - 1;
    while (last > 0 && continues_character(text[last])) --last;
    std::size_t end = last;
    if (!is_white_space(next_character(text, end)) || end != text.size()) break;
    text = text.substr(0, last);
  }
  return text;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  for (std::size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
    parts.push_back(text.substr(0, end));
  parts.push_back(text);
  return parts;
}

std::vector<std::string_view> split_words(std::string_view text) {
  std::vector<std::string_view> words;
  std::size_t word = 0;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t character = at;
    if (!is_white_space(next_character(text, at))) continue;
    if (character > word) words.push_back(text.substr(word, character - word));
    word = at;
  }
  if (word < text.size()) words.push_back(text.substr(word));
  return words;
}

bool has_control_character(std::string_view text) {
  for (std::size_t at = 0; at < text.size();)
    if (const UChar32 character = decode(text, at); character >= 0 && u_isISOControl(character)) return true;
  return false;
}

bool is_identifier(std::string_view text, std::size_t longest) {
  const auto is_allowed = [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || std::string_view("._:-").contains(c);
  };
  return !text.empty() && text.size() <= longest && std::ranges::all_of(text, is_allowed);
}

std::string lower_case(std::string_view text) {
  return map_case(text, &ucasemap_utf8ToLower);
}

std::string upper_case(std::string_view text) {
  return map_case(text, &ucasemap_utf8ToUpper);
}

std::string ascii_lower(std::string_view text) {
  std::string lower(text);
  for (char& character : lower)
    if (character >= 'A' && character <= 'Z') character += 'a' - 'A';
  return lower;
}

std::string ascii_upper(std::string_view text) {
  std::string upper(text);
  for (char& character : upper)
    if (character >= 'a' && character <= 'z') character -= 'a' - 'A';
  return upper;
}

bool equal_ignoring_ascii_case(std::string_view left, std::string_view right) {
  const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; };
  return std::ranges::equal(left, right, {}, lower, lower);
}

std::optional<char32_t> next_character(std::string_view text, std::size_t& at) {
  const UChar32 character = decode(text, at);
  return character < 0 ? std::nullopt : std::optional(static_cast<char32_t>(character));
}

void append_character(std::string& text, char32_t character) {
  char bytes[U8_MAX_LENGTH];
  std::size_t size = 0;
  U8_APPEND_UNSAFE(bytes, size, character);
  text.append(bytes, size);
}

std::size_t character_count(std::string_view text) {
  std::size_t count = 0;
  for (const char byte : text) count += !continues_character(byte);
  return count;
}

std::string_view shorten(std::string_view text, std::size_t characters) {
  if (text.size() <= characters) return text;
  for (std::size_t at = 0; at < text.size(); ++at)
    if (!continues_character(text[at]) && characters-- == 0) return text.substr(0, at);
  return text;
}

}  // namespace vezuz_izev
