#pragma once

#include <memory>

#include "foundation/json_record.hpp"
#include "foundation/text.hpp"

// A record names its members once, in the order in which they are written, and is read and written from that:
//
//   template <> struct Members<Close> {
//     static void of(auto& message, auto& member) { member("reason", message.reason); }
//   };
//
// What is hashed and signed is this form, so the order is part of the protocol.
namespace vezuz_izev::remote {

template <class Record>
struct Members;

// Follows a member that is left out when it has no value, where others are written as null.
inline constexpr struct LeftOutWhenAbsent {
} LEFT_OUT_WHEN_ABSENT;

// Follows a member that keeps its default when it is missing.
inline constexpr struct MayBeMissing {
} MAY_BE_MISSING;

// Follows a text that is data, and read whole. Others are cut: they end up in the window and in the history.
inline constexpr struct ReadWhole {
} READ_WHOLE;

inline constexpr std::size_t LONGEST_READ_TEXT = 2048;  // characters

// How a value is read and written. This is the form of a record; the plain kinds follow.
template <class Value>
struct Form;

class MemberWriter {
 public:
  explicit MemberWriter(std::string& target) : target_(target) {}

  template <class Value>
  void operator()(const char* name, const Value& value, MayBeMissing = {}) {
    target_ += target_.ends_with('{') ? "\"" : ",\"";
    target_.append(name).append("\":");
    Form<Value>::write(target_, value);
  }
  template <class Value>
  void operator()(const char* name, const std::optional<Value>& value, LeftOutWhenAbsent) {
    if (value) (*this)(name, *value);
  }
  void operator()(const char* name, const std::string& text, ReadWhole) { (*this)(name, text); }

 private:
  std::string& target_;
};

class MemberReader {
 public:
  MemberReader(JsonRecord& record, JsonRecordRules rules) : record_(record), rules_(rules) {}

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
    return [rules = rules_](const Json& json) { return Form<Value>::read(json, rules); };
  }

  JsonRecord& record_;
  JsonRecordRules rules_;
};

template <class Record>
struct Form {
  static void write(std::string& target, const Record& record) {
    MemberWriter member(target += '{');
    Members<Record>::of(record, member);
    target += '}';
  }
  static JsonResult<Record> read(const Json& json, JsonRecordRules rules) {
    Record record;
    JsonRecord source(json, "record", rules);
    MemberReader member(source, rules);
    Members<Record>::of(record, member);
    return source.finish(std::move(record));
  }
};

template <>
struct Form<std::string> {
  static void write(std::string& target, const std::string& text) { append_json_string(target, text); }
  static JsonResult<std::string> read(const Json& json, JsonRecordRules) {
    auto text = json_text(json);
    if (text) text->resize(shorten(*text, LONGEST_READ_TEXT).size());
    return text;
  }
};

template <std::integral Number>
struct Form<Number> {
  static void write(std::string& target, Number number) { target += std::to_string(number); }
  static JsonResult<Number> read(const Json& json, JsonRecordRules) { return json_integer<Number>(json); }
};

template <class Value>
struct Form<std::optional<Value>> {
  static void write(std::string& target, const std::optional<Value>& value) {
    if (value) return Form<Value>::write(target, *value);
    target += "null";
  }
};

template <class Element>
struct Form<std::vector<Element>> {
  static void write(std::string& target, const std::vector<Element>& list) {
    target += '[';
    for (const Element& element : list) {
      if (&element != list.data()) target += ',';
      Form<Element>::write(target, element);
    }
    target += ']';
  }
  static JsonResult<std::vector<Element>> read(const Json& json, JsonRecordRules rules) {
    return json_list([rules](const Json& element) { return Form<Element>::read(element, rules); })(json);
  }
};

template <class Record>
std::string write_record(const Record& record) {
  std::string text;
  Form<Record>::write(text, record);
  return text;
}

}  // namespace vezuz_izev::remote
