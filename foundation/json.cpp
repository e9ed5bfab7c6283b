#include "foundation/json.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <map>

#include "foundation/json_scan.hpp"

namespace vezuz_izev {
namespace {

constexpr std::string_view INDENT = "  ";

// The shortest digits that read back as the same number, always with a fraction or an exponent, so that a
// number that came with a fraction keeps one.
void append_number(std::string& target, double value) {
  if (!std::isfinite(value)) {
    target += "null";
    return;
  }
  char buffer[32];
  const char* end = std::to_chars(buffer, std::end(buffer), value, std::chars_format::scientific).ptr;
  const std::string_view text(buffer, end);
  const std::size_t e = text.find('e');
  int exponent = 0;
  std::from_chars(text.data() + e + (text[e + 1] == '+' ? 2 : 1), end, exponent);
  std::string digits(text.substr(0, e));
  if (digits.front() == '-') {
    target += '-';
    digits.erase(0, 1);
  }
  if (digits.size() > 1) digits.erase(1, 1);

  const int point = exponent + 1;  // digits in front of the decimal point
  const int count = static_cast<int>(digits.size());
  if (point > 16 || point <= -5) {
    if (count > 1) digits.insert(1, 1, '.');
    target += fmt::format("{}e{}", digits, exponent);
  } else if (point <= 0) {
    target += "0." + std::string(static_cast<std::size_t>(-point), '0') + digits;
  } else if (count <= point) {
    target += digits + std::string(static_cast<std::size_t>(point - count), '0') + ".0";
  } else {
    target += digits.insert(static_cast<std::size_t>(point), 1, '.');
  }
}

// Room for the compact form when nothing in it needs an escape. A large document is then written without
// moving it.
std::size_t written_size(const Json& value) {
  constexpr std::size_t LONGEST_NUMBER = 24;
  std::size_t size = value.text() ? value.text()->size() + 2 : LONGEST_NUMBER;
  if (value.array())
    for (const Json& element : *value.array()) size += written_size(element) + 1;
  if (value.object())
    for (const JsonMember& member : value.object()->members())
      size += member.name.size() + written_size(member.value) + 4;
  return size;
}

class Writer {
 public:
  Writer(std::string& target, bool is_indented) : target_(target), is_indented_(is_indented) {}

  void write(const Json& value) {
    if (value.is_null())
      target_ += "null";
    else if (const auto boolean = value.boolean())
      target_ += *boolean ? "true" : "false";
    else if (const auto* text = value.text())
      append_json_string(target_, *text);
    else if (const auto* array = value.array())
      write_list(*array, "[]", [&](const Json& element) { write(element); });
    else if (const auto* object = value.object())
      write_list(object->members(), "{}", [&](const JsonMember& member) {
        append_json_string(target_, member.name);
        target_ += is_indented_ ? ": " : ":";
        write(member.value);
      });
    else if (const auto whole = value.integer<std::uint64_t>())
      fmt::format_to(std::back_inserter(target_), "{}", *whole);
    else if (const auto negative = value.integer<std::int64_t>())
      fmt::format_to(std::back_inserter(target_), "{}", *negative);
    else
      append_number(target_, *value.number());
  }

 private:
  template <class List, class Write>
  void write_list(const List& list, std::string_view brackets, Write write_element) {
    target_ += brackets.front();
    ++level_;
    for (const auto& element : list) {
      if (&element != &list.front()) target_ += ',';
      break_line();
      write_element(element);
    }
    --level_;
    if (!list.empty()) break_line();
    target_ += brackets.back();
  }

  void break_line() {
    if (!is_indented_) return;
    target_ += '\n';
    for (int i = 0; i < level_; ++i) target_ += INDENT;
  }

  std::string& target_;
  bool is_indented_;
  int level_ = 0;
};

}  // namespace

JsonObject::JsonObject(std::initializer_list<JsonMember> members) : members_(members) {}

void JsonObject::add(std::string name, Json value) {
  members_.push_back({std::move(name), std::move(value)});
}

const Json* JsonObject::find(std::string_view name) const {
  const auto found = std::find_if(members_.rbegin(), members_.rend(),
                                  [&](const JsonMember& member) { return member.name == name; });
  return found == members_.rend() ? nullptr : &found->value;
}

Json::Json(const std::vector<std::string>& texts) : value_(JsonArray(texts.begin(), texts.end())) {}

std::optional<bool> Json::boolean() const {
  const bool* value = std::get_if<bool>(&value_);
  return value ? std::optional(*value) : std::nullopt;
}

std::optional<double> Json::number() const {
  if (const auto* value = std::get_if<double>(&value_)) return *value;
  if (const auto* value = std::get_if<std::uint64_t>(&value_)) return static_cast<double>(*value);
  if (const auto* value = std::get_if<std::int64_t>(&value_)) return static_cast<double>(*value);
  return std::nullopt;
}

const Json* Json::find(std::string_view name) const {
  const JsonObject* members = object();
  return members ? members->find(name) : nullptr;
}

std::string JsonFault::with_place(std::string_view text) const {
  const auto read = text.substr(0, offset);
  const auto line = 1 + std::ranges::count(read, '\n');
  const auto column = read.size() - (read.rfind('\n') + 1);  // npos + 1 is 0
  return fmt::format("{} at line {} column {}", message, line, column);
}

Json sort_members(Json value) {
  if (JsonArray* array = value.array())
    for (Json& element : *array) element = sort_members(std::move(element));
  if (JsonObject* object = value.object()) {
    std::map<std::string, Json> sorted;
    for (JsonMember& member : object->members())
      sorted.insert_or_assign(std::move(member.name), sort_members(std::move(member.value)));
    object->members().clear();
    while (!sorted.empty()) {
      auto member = sorted.extract(sorted.begin());
      object->add(std::move(member.key()), std::move(member.mapped()));
    }
  }
  return value;
}

std::string write_json(const Json& value) {
  std::string text;
  text.reserve(written_size(value));
  Writer(text, false).write(value);
  return text;
}

std::string write_sorted_json(Json value) {
  return write_json(sort_members(std::move(value)));
}

std::string write_indented_json(const Json& value) {
  std::string text;
  Writer(text, true).write(value);
  return text;
}

void append_json_string(std::string& target, std::string_view text) {
  constexpr std::string_view SHORT_ESCAPES = "\"\"\\\\\bb\tt\nn\ff\rr";  // each character and its letter
  target += '"';
  while (true) {
    const std::size_t run = plain_json_run(text);
    target += text.substr(0, run);
    if (run == text.size()) break;
    const char character = text[run];
    std::size_t escape = 0;
    while (escape < SHORT_ESCAPES.size() && SHORT_ESCAPES[escape] != character) escape += 2;
    if (escape < SHORT_ESCAPES.size())
      (target += '\\') += SHORT_ESCAPES[escape + 1];
    else
      target += fmt::format("\\u{:04x}", static_cast<unsigned char>(character));
    text.remove_prefix(run + 1);
  }
  target += '"';
}

}  // namespace vezuz_izev
