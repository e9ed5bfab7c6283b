#pragma once

#include <algorithm>

#include "foundation/json_record.hpp"
#include "foundation/text.hpp"

// A record that is both read and written names its members once, in the order in which they are written:
//
//   template <> struct JsonMembers<Close> {
//     static void of(auto& message, auto& member) { member("reason", message.reason); }
//   };
//
// `read_json_record` and `write_json_record` below follow that. The other side may hash and sign the written
// text, so the order is part of the protocol. A type can have only one such form in the whole program.
namespace vezuz_izev {

// Of a record, or the WORDS of an enumeration in the order of its values.
template <class Value>
struct JsonMembers;

// Follows a member that is left out when it has no value, where others are written as null.
inline constexpr struct LeftOutWhenAbsent {
} LEFT_OUT_WHEN_ABSENT;

// Follows a member that keeps its default when it is missing.
inline constexpr struct MayBeMissing {
} MAY_BE_MISSING;

// Follows a text that no rule of the reader cuts.
inline constexpr struct ReadWhole {
} READ_WHOLE;

struct JsonMemberRules {
  JsonRecordRules records;                       // the outermost and all within
  std::size_t longest_text = std::string::npos;  // in characters; the rest is cut off
};

// How a value is read and written. This is the form of a record; the plain kinds follow.
template <class Value>
struct JsonForm;

class JsonMemberWriter {
 public:
  explicit JsonMemberWriter(std::string& target) : target_(target) {}

  template <class Value>
  void operator()(const char* name, const Value& value, MayBeMissing = {}) {
    target_ += target_.ends_with('{') ? "\"" : ",\"";
    target_.append(name).append("\":");
    JsonForm<Value>::write(target_, value);
  }
  template <class Value>
  void operator()(const char* name, const std::optional<Value>& value, LeftOutWhenAbsent) {
    if (value) (*this)(name, *value);
  }
  void operator()(const char* name, const std::string& text, ReadWhole) { (*this)(name, text); }

 private:
  std::string& target_;
};

class JsonMemberReader {
 public:
  JsonMemberReader(JsonRecord& record, const JsonMemberRules& rules) : record_(record), rules_(rules) {}

  template <class Value>
  void operator()(const char* name, Value& value) {
    value = record_.required(name, reader<Value>());
  }
  template <class Value>
  void operator()(const char* name, Value& value, MayBeMissing) {
    value = record_.defaulted(name, reader<Value>());
  }
  template <class Value>
  void operator()(const char* name, std::optional<Value>& value, LeftOutWhenAbsent = {}) {
    value = record_.optional(name, reader<Value>());
  }
  void operator()(const char* name, std::string& text, ReadWhole) {
    text = record_.required(name, json_text);
  }

 private:
  template <class Value>
  auto reader() const {
    return [this](const Json& json) { return JsonForm<Value>::read(json, rules_); };
  }

  JsonRecord& record_;
  const JsonMemberRules& rules_;
};

template <class Record>
struct JsonForm {
  static void write(std::string& target, const Record& record) {
    JsonMemberWriter member(target += '{');
    JsonMembers<Record>::of(record, member);
    target += '}';
  }
  static JsonResult<Record> read(const Json& json, const JsonMemberRules& rules) {
    Record record;
    JsonRecord source(json, "record", rules.records);
    JsonMemberReader member(source, rules);
    JsonMembers<Record>::of(record, member);
    return source.finish(std::move(record));
  }
};

template <>
struct JsonForm<std::string> {
  static void write(std::string& target, const std::string& text) { append_json_string(target, text); }
  static JsonResult<std::string> read(const Json& json, const JsonMemberRules& rules) {
    auto text = json_text(json);
    if (text) text->resize(shorten(*text, rules.longest_text).size());
    return text;
  }
};

template <>
struct JsonForm<bool> {
  static void write(std::string& target, bool value) { target += value ? "true" : "false"; }
  static JsonResult<bool> read(const Json& json, const JsonMemberRules&) { return json_boolean(json); }
};

template <std::integral Number>
struct JsonForm<Number> {
  static void write(std::string& target, Number number) { target += std::to_string(number); }
  static JsonResult<Number> read(const Json& json, const JsonMemberRules&) {
    return json_integer<Number>(json);
  }
};

template <class Value>
  requires std::is_enum_v<Value>
struct JsonForm<Value> {
  static constexpr auto& WORDS = JsonMembers<Value>::WORDS;
  static void write(std::string& target, Value value) {
    append_json_string(target, WORDS[static_cast<std::size_t>(value)]);
  }
  static JsonResult<Value> read(const Json& json, const JsonMemberRules&) {
    const auto word = json.text() ? std::ranges::find(WORDS, *json.text()) : WORDS.end();
    if (word == WORDS.end()) return std::unexpected(json_type_fault(json, "a known word"));
    return static_cast<Value>(word - WORDS.begin());
  }
};

template <class Value>
struct JsonForm<std::optional<Value>> {
  static void write(std::string& target, const std::optional<Value>& value) {
    if (value) return JsonForm<Value>::write(target, *value);
    target += "null";
  }
};

template <class Element>
struct JsonForm<std::vector<Element>> {
  static void write(std::string& target, const std::vector<Element>& list) {
    target += '[';
    for (const Element& element : list) {
      if (&element != list.data()) target += ',';
      JsonForm<Element>::write(target, element);
    }
    target += ']';
  }
  static JsonResult<std::vector<Element>> read(const Json& json, const JsonMemberRules& rules) {
    return json_list([&](const Json& element) { return JsonForm<Element>::read(element, rules); })(json);
  }
};

template <class Record>
JsonResult<Record> read_json_record(const Json& json, const JsonMemberRules& rules) {
  return JsonForm<Record>::read(json, rules);
}

template <class Record>
std::string write_json_record(const Record& record) {
  std::string text;
  JsonForm<Record>::write(text, record);
  return text;
}

}  // namespace vezuz_izev
