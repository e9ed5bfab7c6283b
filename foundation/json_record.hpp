#pragma once

#include <string>
#include <type_traits>

#include "foundation/json.hpp"
#include "foundation/result.hpp"

// Records read from JSON values. The reader of a record names its members in their declared order:
//
//   JsonResult<Person> read_person(const Json& value) {
//     JsonRecord record(value, "Person");
//     Person person;
//     person.name = record.required("name", json_text);
//     person.address = record.optional("address", read_address);
//     person.nicknames = record.defaulted("nicknames", json_list(json_text));
//     return record.finish(std::move(person));
//   }
//
// After a fault it goes on with empty values, and `finish` reports the fault that stands first in the text.
namespace vezuz_izev {

struct JsonRecordRules {
  bool takes_arrays = false;  // also an array of the members' values in declared order
  bool skips_unknown = true;  // otherwise a member that the record does not know is refused
};

// One member's name, or all its accepted spellings: `{"mst", "MST"}`.
class JsonNames {
 public:
  JsonNames(const char* name) : names_{name} {}
  JsonNames(std::initializer_list<std::string_view> names) : names_(names) {}

  const std::vector<std::string_view>& all() const { return names_; }

 private:
  std::vector<std::string_view> names_;
};

class JsonRecord {
 public:
  // `value` must outlive this. `name` appears in faults: "invalid type: null, expected struct Person".
  JsonRecord(const Json& value, std::string_view name, JsonRecordRules rules = {});

  // Each takes a reader that makes a JsonResult<T> of the member's value, and gives the T.

  // The member must be there.
  template <class Read>
  auto required(const JsonNames& names, Read&& read) {
    return take(member(names, true), read);
  }
  // It may be missing, and is then T{}; null is for `read` to judge.
  template <class Read>
  auto defaulted(const JsonNames& names, Read&& read) {
    return take(member(names, false), read);
  }
  // It may be missing or null, and is then nothing. In an array it must have its place.
  template <class Read>
  auto optional(const JsonNames& names, Read&& read) {
    using Value = typename std::invoke_result_t<Read, const Json&>::value_type;
    const Json* value = member(names, array_ != nullptr);
    return value && !value->is_null() ? std::optional<Value>(take(value, read)) : std::nullopt;
  }

  template <class T>
  JsonResult<T> finish(T record) {
    if (auto fault = first_fault()) return std::unexpected(std::move(*fault));
    return record;
  }

 private:
  template <class Read>
  auto take(const Json* value, Read& read) {
    using Value = typename std::invoke_result_t<Read, const Json&>::value_type;
    if (!value) return Value{};
    auto result = read(*value);
    if (!result) note_value_fault(std::move(result.error()));
    return result ? std::move(*result) : Value{};
  }

  const Json* member(const JsonNames& names, bool is_required);
  void note_value_fault(JsonFault fault);  // of the member that was looked up last
  void note_fault(std::size_t position, JsonFault fault);
  std::optional<JsonFault> first_fault();

  const Json& value_;
  std::string name_;
  JsonRecordRules rules_;
  const JsonObject* object_ = nullptr;
  const JsonArray* array_ = nullptr;
  std::size_t declared_ = 0;              // members asked for so far
  std::optional<std::size_t> too_short_;  // the first place without an element
  std::vector<bool> known_;               // which of the object's members were asked for
  std::size_t position_ = 0;              // of the member that was looked up last
  std::string segment_;                   // and its part of the path
  std::size_t fault_position_ = 0;
  std::optional<JsonFault> fault_;
};

// Readers of the plain kinds.
JsonResult<std::string> json_text(const Json& value);
JsonResult<bool> json_boolean(const Json& value);
JsonResult<Json> json_value(const Json& value);  // anything, as it is

// "invalid type: null, expected a string"
JsonFault json_type_fault(const Json& value, std::string_view expected);
JsonFault json_integer_fault(const Json& value, bool is_signed, int bits);

template <std::integral T>
JsonResult<T> json_integer(const Json& value) {
  if (auto number = value.integer<T>()) return *number;
  return std::unexpected(json_integer_fault(value, std::is_signed_v<T>, 8 * sizeof(T)));
}

// Puts the place of the value that holds the faulty one in front: "doc" or "[0]".
void add_to_path(JsonFault& fault, std::string_view place);

// A reader of arrays, made of the reader of their elements.
template <class Read>
auto json_list(Read read) {
  return [read](const Json& value) {
    using Element = typename std::invoke_result_t<Read, const Json&>::value_type;
    JsonResult<std::vector<Element>> list;
    if (!value.array()) return list = std::unexpected(json_type_fault(value, "a sequence"));
    for (const Json& element : *value.array()) {
      auto result = read(element);
      if (!result) {
        add_to_path(result.error(), "[" + std::to_string(list->size()) + "]");
        return list = pass_on(result);
      }
      list->push_back(std::move(*result));
    }
    return list;
  };
}

}  // namespace vezuz_izev
