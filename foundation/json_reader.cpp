#include <fmt/format.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <utility>

#include "foundation/json.hpp"
#include "foundation/json_record.hpp"
#include "foundation/json_scan.hpp"
#include "foundation/secret_json.hpp"
#include "foundation/text.hpp"
#include "foundation/wanted_work.hpp"

namespace vezuz_izev {
namespace {

constexpr int MAX_DEPTH = 127;
constexpr std::size_t USUAL_MEMBERS = 4;

constexpr char32_t BYTE_ORDER_MARK = 0xFEFF;

// Of the relaxed grammar; "\r\n" comes first, so that it counts as one.
constexpr std::string_view LINE_ENDS[] = {"\r\n", "\n", "\r", "\u2028", "\u2029"};

struct Escape {
  char letter;
  char meaning;
};

constexpr Escape ESCAPES[] = {{'"', '"'},  {'\\', '\\'}, {'/', '/'},  {'b', '\b'},
                              {'f', '\f'}, {'n', '\n'},  {'r', '\r'}, {'t', '\t'}};

// Tells a decimal number that is too small for a double, and so reads as zero, from one that is too large.
bool is_below_one(std::string_view number) {
  const std::string_view digits = number.substr(0, number.find_first_of("eE"));
  const std::size_t point = std::min(digits.find('.'), digits.size());
  const double places = static_cast<double>(point) - static_cast<double>(digits.find_first_not_of("0."));
  double exponent = 0;
  for (const char character : number.substr(digits.size()))
    if (is_ascii_digit(character)) exponent = exponent * 10 + (character - '0');
  return places + (number.contains('-') ? -exponent : exponent) <= 0;
}

// Room for any text of a source, which is never outgrown and is wiped at the end.
class Scratch {
 public:
  explicit Scratch(std::string_view source) { text.reserve(source.size()); }
  ~Scratch() {
    text.resize(text.capacity());
    wipe(std::span(text));
  }

  std::string text;
};

// Every function that returns a boolean gives false after a fault.
class Reader {
 public:
  // With a scratch, texts are read into it one after the other, and their values stay empty.
  Reader(std::string_view text, JsonGrammar grammar, std::size_t most_values, Scratch* scratch = nullptr)
      : text_(text),
        is_relaxed_(grammar == JsonGrammar::relaxed),
        most_values_(most_values),
        scratch_(scratch) {}

  JsonResult<Json> read() {
    Json value;
    if (!read_document(value)) return std::unexpected(std::move(fault_));
    return value;
  }

 private:
  bool read_document(Json& value) {
    const std::size_t valid = utf8_prefix(text_);
    if (valid < text_.size()) {
      at_ = valid;
      return fail("invalid UTF-8");
    }
    if (!read_value(value)) return false;
    skip_space();
    return is_at_end() || fail("trailing characters");
  }

  bool read_value(Json& value) {
    end_if_unwanted();
    skip_space();
    if (is_at_end()) return fail("EOF while parsing a value");
    if (++values_ > most_values_) return fail("too many values");
    const std::size_t begin = at_;
    if (!read_value_at(text_[at_], value)) return false;
    value.begin = static_cast<std::uint32_t>(begin);
    value.end = static_cast<std::uint32_t>(at_);
    return true;
  }

  bool read_value_at(char first, Json& value) {
    switch (first) {
      case '{':
        return read_object(value);
      case '[':
        return read_array(value);
      case '"':
        return read_text(value);
      case 't':
        return read_word("true", true, value);
      case 'f':
        return read_word("false", false, value);
      case 'n':
        return read_word("null", nullptr, value);
      default:
        break;
    }
    if (is_ascii_digit(first) || first == '-') return read_number(value);
    if (is_relaxed_ && first == '\'') return read_text(value);
    if (is_relaxed_ && std::string_view("+.IN").contains(first)) return read_number(value);
    return fail("expected value");
  }

  bool read_object(Json& value) {
    JsonObject object;
    auto& members = object.members();
    const bool is_read = read_list('}', "an object", [&] {
      if (members.size() == 1) members.reserve(USUAL_MEMBERS);
      JsonMember& member = members.emplace_back();
      if (!read_name(member.name)) return false;
      member.name_end = static_cast<std::uint32_t>(at_);
      skip_space();
      if (is_at_end()) return fail("EOF while parsing an object");
      if (!take(':')) return fail("expected `:`");
      return read_value(member.value) || fail_within(member.name);
    });
    value = std::move(object);
    return is_read;
  }

  bool read_array(Json& value) {
    JsonArray array;
    const bool is_read = read_list(']', "a list", [&] {
      return read_value(array.emplace_back()) || fail_within(fmt::format("[{}]", array.size() - 1));
    });
    value = std::move(array);
    return is_read;
  }

  template <class ReadElement>
  bool read_list(char close, std::string_view what, ReadElement read_element) {
    if (depth_ == MAX_DEPTH) return fail("recursion limit exceeded");
    ++depth_;
    ++at_;
    bool may_go_on = true, is_behind_comma = false;
    while (true) {
      skip_space();
      if (is_at_end()) return fail(fmt::format("EOF while parsing {}", what));
      if (text_[at_] == close) {
        if (is_behind_comma && !is_relaxed_) return fail("trailing comma");
        ++at_;
        --depth_;
        return true;
      }
      if (!may_go_on) return fail(fmt::format("expected `,` or `{}`", close));
      if (!read_element()) return false;
      skip_space();
      may_go_on = is_behind_comma = take(',');
    }
  }

  bool read_name(std::string& name) {
    const char first = text_[at_];
    if (first == '"' || (is_relaxed_ && first == '\'')) return read_string(name);
    if (is_relaxed_) return read_bare_name(name);
    return fail("key must be a string");
  }

  bool read_bare_name(std::string& name) {
    while (!is_at_end()) {
      std::size_t end = at_;
      char32_t character = next_character(text_, end).value();
      const bool is_escaped = character == '\\' && end < text_.size() && text_[end] == 'u';
      if (is_escaped) {
        at_ = end + 1;
        if (!read_unicode_escape(character)) return false;
        end = at_;
      }
      const auto property = name.empty() ? UCHAR_ID_START : UCHAR_ID_CONTINUE;
      const bool belongs = character == '$' || character == '_' ||
                           u_hasBinaryProperty(static_cast<UChar32>(character), property) ||
                           (!name.empty() && (character == 0x200C || character == 0x200D));
      if (!belongs && is_escaped) return fail("invalid escape");
      if (!belongs) break;
      append_character(name, character);
      at_ = end;
    }
    return !name.empty() || fail("expected a member name");
  }

  bool read_text(Json& value) {
    std::string text;
    if (scratch_) scratch_->text.clear();
    return read_string(scratch_ ? scratch_->text : text) && set(value, std::move(text));
  }

  bool read_string(std::string& target) {
    const char quote = text_[at_++];
    while (true) {
      const std::size_t run = plain_json_run(text_.substr(at_), quote);
      target.append(text_, at_, run);
      at_ += run;
      if (is_at_end()) return fail("EOF while parsing a string");
      if (take(quote)) return true;
      if (take('\\')) {
        if (!read_escape(target)) return false;
      } else if (is_relaxed_ && text_[at_] != '\n' && text_[at_] != '\r') {
        target += text_[at_++];
      } else {
        return fail("control character found while parsing a string");
      }
    }
  }

  bool read_escape(std::string& target) {
    if (is_at_end()) return fail("EOF while parsing a string");
    for (const auto& [letter, meaning] : ESCAPES) {
      if (text_[at_] != letter) continue;
      target += meaning;
      ++at_;
      return true;
    }
    if (take('u')) {
      char32_t character = 0;
      if (!read_unicode_escape(character)) return false;
      append_character(target, character);
      return true;
    }
    return is_relaxed_ ? read_relaxed_escape(target) : fail("invalid escape");
  }

  bool read_relaxed_escape(std::string& target) {
    for (const auto line_end : LINE_ENDS)
      if (take(line_end)) return true;  // the text goes on in the next line
    const char letter = text_[at_];
    const bool is_digit_next = at_ + 1 < text_.size() && is_ascii_digit(text_[at_ + 1]);
    if (is_ascii_digit(letter) && (letter != '0' || is_digit_next)) return fail("invalid escape");
    ++at_;
    std::uint32_t code = 0;
    if (letter == 'x' && !read_hex(2, code)) return false;
    if (letter == 'x' || letter == '0')
      append_character(target, code);
    else
      target += letter == 'v' ? '\v' : letter;
    return true;
  }

  // Behind "\u"; takes both halves of a surrogate pair.
  bool read_unicode_escape(char32_t& character) {
    std::uint32_t code = 0, second = 0;
    if (!read_hex(4, code)) return false;
    character = code;
    if (!U16_IS_SURROGATE(code)) return true;
    const bool is_pair = U16_IS_SURROGATE_LEAD(code) && take("\\u");
    if (is_pair && !read_hex(4, second)) return false;
    if (!U16_IS_TRAIL(second)) return fail("lone surrogate in a string");
    character = U16_GET_SUPPLEMENTARY(code, second);
    return true;
  }

  bool read_hex(std::size_t digits, std::uint32_t& code) {
    const auto text = text_.substr(at_, digits);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), code, 16);
    if (text.size() < digits) {
      at_ = text_.size();
      return fail("EOF while parsing a string");
    }
    if (error != std::errc() || end != text.data() + digits) return fail("invalid escape");
    at_ += digits;
    return true;
  }

  bool read_word(std::string_view word, Json meaning, Json& value) {
    return take(word) ? set(value, std::move(meaning)) : fail("expected value");
  }

  bool read_number(Json& value) {
    const bool is_negative = take('-');
    if (is_relaxed_) {
      if (!is_negative) take('+');
      if (take("Infinity")) return set(value, is_negative ? -INFINITY : INFINITY);
      if (take("NaN")) return set(value, NAN);
      if (take("0x") || take("0X"))
        return read_whole_number(value, is_negative, 16) || fail("invalid number");
    }
    const std::size_t start = at_;
    bool is_whole = true;
    if (!skip_decimal(is_whole)) return fail("invalid number");
    const std::size_t end = std::exchange(at_, start);
    if (is_whole && read_whole_number(value, is_negative, 10)) return true;
    at_ = end;
    double number = 0;
    const bool fits = std::from_chars(text_.data() + start, text_.data() + end, number).ec == std::errc();
    if (!fits && !is_below_one(text_.substr(start, end - start))) return fail("number out of range");
    return set(value, is_negative ? -number : number);
  }

  bool skip_decimal(bool& is_whole) {
    const std::size_t start = at_;
    const std::size_t whole = skip_digits();
    if (whole > 1 && text_[start] == '0') return false;
    if (take('.')) {
      const std::size_t fraction = skip_digits();
      const bool is_complete = whole > 0 && fraction > 0;
      if (!is_complete && (!is_relaxed_ || whole + fraction == 0)) return false;
      is_whole = false;
    } else if (whole == 0) {
      return false;
    }
    if (!take('e') && !take('E')) return true;
    is_whole = false;
    if (!take('+')) take('-');
    return skip_digits() > 0;
  }

  // False where it does not fit 64 bits.
  bool read_whole_number(Json& value, bool is_negative, int base) {
    constexpr std::uint64_t LOWEST = std::uint64_t{1} << 63;
    std::uint64_t number = 0;
    const char* const begin = text_.data() + at_;
    const auto [end, error] = std::from_chars(begin, text_.data() + text_.size(), number, base);
    if (error != std::errc() || (is_negative && number > LOWEST)) return false;
    at_ += static_cast<std::size_t>(end - begin);
    if (is_negative && number == 0) return set(value, -0.0);  // only a fraction can hold its sign
    return set(value, is_negative ? Json(static_cast<std::int64_t>(-number)) : Json(number));
  }

  std::size_t skip_digits() {
    const std::size_t start = at_;
    while (!is_at_end() && is_ascii_digit(text_[at_])) ++at_;
    return at_ - start;
  }

  void skip_space() {
    while (!is_at_end()) {
      const char character = text_[at_];
      if (character == ' ' || character == '\n' || character == '\r' || character == '\t')
        ++at_;
      else if (!is_relaxed_ || !skip_relaxed_space())
        return;
    }
  }

  // One comment or one white-space character that only the relaxed grammar knows.
  bool skip_relaxed_space() {
    if (take("//")) {
      while (!is_at_end() && !is_at_line_end()) ++at_;
      return true;
    }
    if (text_.substr(at_).starts_with("/*")) {
      const std::size_t end = text_.find("*/", at_ + 2);
      if (end != text_.npos) at_ = end + 2;
      return end != text_.npos;
    }
    std::size_t end = at_;
    const char32_t character = next_character(text_, end).value();
    const bool is_space = u_isUWhiteSpace(static_cast<UChar32>(character)) || character == BYTE_ORDER_MARK;
    if (is_space) at_ = end;
    return is_space;
  }

  bool is_at_line_end() const {
    return std::ranges::any_of(LINE_ENDS,
                               [&](auto line_end) { return text_.substr(at_).starts_with(line_end); });
  }

  bool is_at_end() const { return at_ == text_.size(); }

  bool take(char expected) {
    const bool is_next = !is_at_end() && text_[at_] == expected;
    at_ += is_next;
    return is_next;
  }

  bool take(std::string_view expected) {
    const bool is_next = text_.substr(at_).starts_with(expected);
    if (is_next) at_ += expected.size();
    return is_next;
  }

  static bool set(Json& value, Json meaning) {
    value = std::move(meaning);
    return true;
  }

  bool fail(std::string message) {
    fault_ = {.message = std::move(message), .offset = std::min(at_ + 1, text_.size())};
    return false;
  }

  bool fail_within(std::string_view place) {
    add_to_path(fault_, place);
    return false;
  }

  std::string_view text_;
  bool is_relaxed_;
  std::size_t most_values_;
  Scratch* scratch_;
  std::size_t at_ = 0;
  int depth_ = 0;
  std::size_t values_ = 0;
  JsonFault fault_;
};

}  // namespace

JsonResult<Json> parse_json(std::string_view text, JsonGrammar grammar, std::size_t most_values) {
  return Reader(text, grammar, most_values).read();
}

std::optional<SecretJson> SecretJson::parse(SecretText source) {
  Scratch scratch(source.view());
  auto shape = Reader(source.view(), JsonGrammar::strict, JSON_VALUE_LIMIT, &scratch).read();
  if (!shape) return std::nullopt;
  return SecretJson(std::move(source), std::move(*shape));
}

SecretText SecretJson::text(const Json& value) const {
  Scratch scratch(source(value));
  Reader(source(value), JsonGrammar::strict, JSON_VALUE_LIMIT, &scratch).read().value();
  return SecretText::copy_of(scratch.text);
}

}  // namespace vezuz_izev
