#include "document-signing/pdf_syntax.hpp"

#include <fmt/format.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <ranges>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

// How far behind a number the rest of a reference is looked for. Callers pay only for what they take.
constexpr std::size_t LONGEST_REFERENCE = 256;

// Real dictionaries among those that signing reads have a few dozen. An entry takes more memory than its
// text.
constexpr std::size_t MOST_ENTRIES = 10'000;

enum class Kind : std::uint8_t { regular, space, delimiter };

constexpr auto KINDS = [] {
  std::array<Kind, 256> kinds{};
  for (const unsigned char space : {0x00, 0x09, 0x0A, 0x0C, 0x0D, 0x20}) kinds[space] = Kind::space;
  for (const unsigned char delimiter : std::string_view("()<>[]{}/%")) kinds[delimiter] = Kind::delimiter;
  return kinds;
}();

Kind kind(char character) {
  return KINDS[static_cast<unsigned char>(character)];
}

void skip_space(std::string_view& rest) {
  std::size_t at = 0;
  while (at < rest.size() && (kind(rest[at]) == Kind::space || rest[at] == '%'))
    at = rest[at] == '%' ? std::min(rest.find_first_of("\r\n", at), rest.size()) : at + 1;
  rest.remove_prefix(at);
}

std::string_view take(std::string_view& rest, std::size_t size) {
  const std::string_view front = rest.substr(0, size);
  rest.remove_prefix(front.size());
  return front;
}

// The size of "(...)", whose inner brackets are balanced or escaped; 0 where it has no end.
std::size_t literal_string_size(std::string_view text) {
  int open = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '\\')
      ++at;
    else if (text[at] == '(')
      ++open;
    else if (text[at] == ')' && --open == 0)
      return at + 1;
  }
  return 0;
}

std::size_t regular_size(std::string_view text, std::size_t start) {
  while (start < text.size() && kind(text[start]) == Kind::regular) ++start;
  return start;
}

// The size of the token that the text begins with; 0 where it has no end.
std::size_t token_size(std::string_view text) {
  switch (text.front()) {
    case '(':
      return literal_string_size(text);
    case '<':
      return text.starts_with("<<") ? 2 : text.find('>') + 1;
    case '>':
      return text.starts_with(">>") ? 2 : 1;
    case '/':
      return regular_size(text, 1);
    default:
      return std::max<std::size_t>(regular_size(text, 0), 1);
  }
}

bool opens(std::string_view token) {
  return token == "[" || token == "<<";
}

bool closes(std::string_view token) {
  return token == "]" || token == ">>";
}

// The size of an array or a dictionary with all that stands in it; 0 where it has no end.
std::size_t nested_size(std::string_view text) {
  std::vector<bool> open;  // a dictionary, or an array
  for (std::size_t at = 0; at < text.size();) {
    if (kind(text[at]) != Kind::delimiter) {
      ++at;
      continue;
    }
    if (text[at] == '%') {
      at = std::min(text.find_first_of("\r\n", at), text.size());
      continue;
    }
    const std::string_view token = text.substr(at, token_size(text.substr(at)));
    if (token.empty()) return 0;
    at += token.size();
    if (opens(token)) open.push_back(token == "<<");
    if (!closes(token)) continue;
    if (open.back() != (token == ">>")) return 0;
    open.pop_back();
    if (open.empty()) return at;
  }
  return 0;
}

bool is_digits(std::string_view token) {
  return !token.empty() && std::ranges::all_of(token, is_ascii_digit);
}

template <class Number>
std::optional<Number> read_number(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  Number number{};
  const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || stop != text.data() + text.size()) return std::nullopt;
  return number;
}

// Names may write any character as "#" and two hexadecimal digits.
std::string plain_name(std::string_view name) {
  std::string plain;
  while (!name.empty()) {
    const auto escaped = name.starts_with('#') ? decode_hex(name.substr(1, 2)) : std::nullopt;
    const bool is_escape = escaped && escaped->size() == 1;
    plain += is_escape ? static_cast<char>(escaped->front()) : name.front();
    name.remove_prefix(is_escape ? 3 : 1);
  }
  return plain;
}

bool same_name(std::string_view written, std::string_view name) {
  return written == name || (written.find('#') != written.npos && plain_name(written) == name);
}

std::string literal_string_bytes(std::string_view text) {
  constexpr std::string_view LETTERS = "nrtbf", CONTROLS = "\n\r\t\b\f";
  std::string bytes;
  for (std::size_t at = 1; at + 1 < text.size(); ++at) {
    if (text[at] != '\\') {
      bytes += text[at];
      continue;
    }
    const char escaped = text[++at];
    if (escaped >= '0' && escaped <= '7') {
      int code = 0;
      for (int digits = 0; digits < 3 && text[at] >= '0' && text[at] <= '7'; ++digits)
        code = code * 8 + text[at++] - '0';
      --at;
      bytes += static_cast<char>(code);
    } else if (escaped == '\r' || escaped == '\n') {
      if (escaped == '\r' && text[at + 1] == '\n') ++at;  // a line end after "\" belongs to the source only
    } else {
      const auto letter = LETTERS.find(escaped);
      bytes += letter == LETTERS.npos ? escaped : CONTROLS[letter];
    }
  }
  return bytes;
}

std::string hexadecimal_string_bytes(std::string_view text) {
  std::string digits;
  std::ranges::copy_if(text.substr(1, text.size() - 2), std::back_inserter(digits),
                       [](char digit) { return kind(digit) == Kind::regular; });
  if (digits.size() % 2 != 0) digits += '0';
  return std::string(as_text(decode_hex(digits).value_or(Bytes())));
}

icu::UnicodeString from_utf16(std::string_view big_endian) {
  icu::UnicodeString text;
  for (std::size_t at = 0; at + 1 < big_endian.size(); at += 2)
    text += static_cast<char16_t>(static_cast<unsigned char>(big_endian[at]) << 8 |
                                  static_cast<unsigned char>(big_endian[at + 1]));
  return text;
}

}  // namespace

std::string_view take_pdf_token(std::string_view& rest) {
  skip_space(rest);
  return rest.empty() ? rest : take(rest, token_size(rest));
}

std::string_view take_pdf_value(std::string_view& rest) {
  skip_space(rest);
  if (rest.starts_with('[') || rest.starts_with("<<")) return take(rest, nested_size(rest));

  const std::string_view whole = rest;
  const std::string_view first = take_pdf_token(rest);
  if (closes(first)) return {};
  if (is_digits(first)) {
    const std::string_view near = rest.substr(0, LONGEST_REFERENCE);
    std::string_view ahead = near;
    if (is_digits(take_pdf_token(ahead)) && take_pdf_token(ahead) == "R") {
      rest.remove_prefix(near.size() - ahead.size());
      return whole.substr(0, whole.size() - rest.size());
    }
  }
  return first;
}

std::optional<std::int64_t> pdf_integer(std::string_view value) {
  // No real document comes near the limit, and below it sums cannot overflow.
  constexpr std::int64_t LIMIT = std::int64_t(1) << 48;
  const auto number = read_number<std::int64_t>(value);
  return number && *number > -LIMIT && *number < LIMIT ? number : std::nullopt;
}

std::optional<double> pdf_number(std::string_view value) {
  const auto number = read_number<double>(value);
  return number && std::isfinite(*number) ? number : std::nullopt;  // from_chars also knows "inf" and "nan"
}

std::optional<std::uint32_t> pdf_reference(std::string_view value) {
  if (!value.ends_with('R')) return std::nullopt;
  return read_number<std::uint32_t>(take_pdf_token(value));
}

bool is_pdf_name(std::string_view value, std::string_view name) {
  return same_name(value, name);
}

std::optional<std::string> pdf_text(std::string_view value) {
  std::string bytes;
  if (value.starts_with('('))
    bytes = literal_string_bytes(value);
  else if (value.starts_with('<') && !value.starts_with("<<"))
    bytes = hexadecimal_string_bytes(value);
  else
    return std::nullopt;

  if (bytes.starts_with("\xEF\xBB\xBF")) return bytes.substr(3);
  // The remaining encoding is that of Latin-1 in all letters that names use.
  const auto text =
      bytes.starts_with("\xFE\xFF")
          ? from_utf16(std::string_view(bytes).substr(2))
          : icu::UnicodeString(bytes.data(), static_cast<std::int32_t>(bytes.size()), "ISO-8859-1");
  std::string utf8;
  return text.toUTF8String(utf8);
}

std::string_view pdf_array_items(std::string_view value) {
  return value.starts_with('[') ? value.substr(1, value.size() - 2) : std::string_view();
}

PdfDictionary::PdfDictionary(std::string_view value) {
  if (!value.starts_with("<<")) return;
  std::string_view rest = value.substr(2, value.size() - 4);
  for (skip_space(rest); !rest.empty(); skip_space(rest)) {
    const std::string_view key = take_pdf_token(rest);
    const std::string_view entry = take_pdf_value(rest);
    is_whole_ = key.starts_with('/') && !entry.empty() && entries_.size() < MOST_ENTRIES;
    if (!is_whole_) return;
    entries_.push_back({key, entry});
  }
}

std::string_view PdfDictionary::operator[](std::string_view key) const {
  const auto newest_first = std::views::reverse(entries_);
  const auto entry =
      std::ranges::find_if(newest_first, [&](const PdfEntry& each) { return same_name(each.key, key); });
  return entry == newest_first.end() ? std::string_view() : entry->value;
}

std::string PdfDictionary::with(const std::vector<PdfEntry>& changes) const {
  std::string text = "<<";
  const auto append = [&](const PdfEntry& entry) {
    if (!entry.value.empty()) fmt::format_to(std::back_inserter(text), "{} {}\n", entry.key, entry.value);
  };
  for (const PdfEntry& entry : entries_)
    if (std::ranges::none_of(changes,
                             [&](const PdfEntry& change) { return same_name(entry.key, change.key); }))
      append(entry);
  std::ranges::for_each(changes, append);
  return text + ">>";
}

std::string pdf_text_string(std::string_view utf8) {
  const bool is_plain = std::ranges::all_of(utf8, [](char letter) { return letter >= ' ' && letter <= '~'; });
  if (is_plain) {
    std::string text = "(";
    for (const char letter : utf8) {
      if (letter == '(' || letter == ')' || letter == '\\') text += '\\';
      text += letter;
    }
    return text + ')';
  }
  const auto text =
      icu::UnicodeString::fromUTF8(icu::StringPiece(utf8.data(), static_cast<std::int32_t>(utf8.size())));
  std::string digits = "<FEFF";
  for (std::int32_t i = 0; i < text.length(); ++i)
    fmt::format_to(std::back_inserter(digits), "{:04X}", +text[i]);
  return digits + '>';
}

std::string pdf_reference_to(std::uint32_t number) {
  return fmt::format("{} 0 R", number);
}

}  // namespace vezuz_izev
