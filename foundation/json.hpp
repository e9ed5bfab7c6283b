#pragma once

#include <concepts>
#include <cstdint>
#include <expected>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

// JSON values, their reader and their writer. `json_record.hpp` reads values into records.
namespace vezuz_izev {

class Json;
struct JsonMember;

using JsonArray = std::vector<Json>;

// Members in the order in which they were given or read. A name may stand more than once; then the last one
// counts.
class JsonObject {
 public:
  JsonObject();
  JsonObject(std::initializer_list<JsonMember> members);
  JsonObject(const JsonObject&);
  JsonObject(JsonObject&&) noexcept;
  JsonObject& operator=(const JsonObject&);
  JsonObject& operator=(JsonObject&&) noexcept;
  ~JsonObject();

  void add(std::string name, Json value);
  const Json* find(std::string_view name) const;

  const std::vector<JsonMember>& members() const { return members_; }
  std::vector<JsonMember>& members() { return members_; }

 private:
  std::vector<JsonMember> members_;
};

class Json {
 public:
  Json() = default;  // null
  Json(std::nullptr_t) {}
  Json(std::same_as<bool> auto value) : value_(value) {}
  Json(std::signed_integral auto value) : value_(std::int64_t{value}) {}
  Json(std::unsigned_integral auto value)
    requires(!std::same_as<decltype(value), bool>)
      : value_(std::uint64_t{value}) {}
  Json(double value) : value_(value) {}
  Json(std::string value) : value_(std::move(value)) {}
  Json(std::string_view value) : value_(std::string(value)) {}
  Json(const char* value) : value_(std::string(value)) {}
  Json(JsonArray value) : value_(std::move(value)) {}
  Json(JsonObject value) : value_(std::move(value)) {}
  Json(const std::vector<std::string>& texts);
  template <class T>
  Json(const std::optional<T>& value) {  // null where there is none
    if (value) *this = Json(*value);
  }

  // Each gives nothing when the value is of another kind.
  bool is_null() const { return std::holds_alternative<std::monostate>(value_); }
  std::optional<bool> boolean() const;
  const std::string* text() const { return std::get_if<std::string>(&value_); }
  const JsonArray* array() const { return std::get_if<JsonArray>(&value_); }
  const JsonObject* object() const { return std::get_if<JsonObject>(&value_); }
  JsonArray* array() { return std::get_if<JsonArray>(&value_); }
  JsonObject* object() { return std::get_if<JsonObject>(&value_); }

  // A number written without fraction and exponent (so neither 1.0 nor 1e0) that fits the type.
  template <std::integral T>
  std::optional<T> integer() const {
    if (auto* value = std::get_if<std::uint64_t>(&value_); value && std::in_range<T>(*value))
      return T(*value);
    if (auto* value = std::get_if<std::int64_t>(&value_); value && std::in_range<T>(*value)) return T(*value);
    return std::nullopt;
  }
  std::optional<double> number() const;  // any number

  const Json* find(std::string_view name) const;  // a member, when this is an object that has it

  // Where a value that was read stood in its text, in bytes.
  std::uint32_t begin = 0;
  std::uint32_t end = 0;

 private:
  std::variant<std::monostate, bool, std::int64_t, std::uint64_t, double, std::string, JsonArray, JsonObject>
      value_;
};

struct JsonMember {
  std::string name;
  Json value;
  std::uint32_t name_end = 0;  // where the name ended in the text that was read
};

// Down here, where a member is complete.
inline JsonObject::JsonObject() = default;
inline JsonObject::JsonObject(const JsonObject&) = default;
inline JsonObject::JsonObject(JsonObject&&) noexcept = default;
inline JsonObject& JsonObject::operator=(const JsonObject&) = default;
inline JsonObject& JsonObject::operator=(JsonObject&&) noexcept = default;
inline JsonObject::~JsonObject() = default;

// Why a text or a value was refused, in words that a dialect may send to its page.
struct JsonFault {
  enum class Kind {
    syntax,  // the text is not JSON
    record,  // it is, but not the record that was expected
  };

  Kind kind = Kind::syntax;
  std::string message;     // "missing field `reqID`"
  std::string path;        // "inDocs.doc[0].b64Data"; empty for the outermost value
  std::size_t offset = 0;  // bytes read when the fault was found

  // "missing field `reqID` at line 1 column 40". Lines count from 1; the column is the number of the line's
  // bytes that had been read.
  std::string with_place(std::string_view text) const;
};

template <class T>
using JsonResult = std::expected<T, JsonFault>;

enum class JsonGrammar {
  strict,   // RFC 8259
  relaxed,  // JSON5: comments, bare names, single quotes, trailing commas, hexadecimal numbers
};

// For texts of strangers. A value may take forty times its text in memory.
constexpr std::size_t JSON_VALUE_LIMIT = 100'000;

// Exactly one value with nothing but white space around it, at most 127 arrays and objects deep, in valid
// UTF-8. Repeated names are kept: who reads the value decides about them.
JsonResult<Json> parse_json(std::string_view text, JsonGrammar grammar = JsonGrammar::strict,
                            std::size_t most_values = JSON_VALUE_LIMIT);

// Members in ascending byte order of their names at every depth, and of a repeated name only the last.
Json sort_members(Json value);

std::string write_json(const Json& value);           // compact, members as they stand
std::string write_sorted_json(Json value);           // compact, after `sort_members`
std::string write_indented_json(const Json& value);  // two spaces a level

// For bodies that are written member by member: the text in quotes, escaped.
void append_json_string(std::string& target, std::string_view text);

}  // namespace vezuz_izev
