#include "foundation/json_record.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t AFTER_ALL_MEMBERS = std::numeric_limits<std::size_t>::max();

// In characters. A fault is copied at each step on its way into a reply.
constexpr std::size_t LONGEST_QUOTE = 4096;

std::string describe(const Json& value) {
  if (value.is_null()) return "null";
  if (value.array()) return "sequence";
  if (value.object()) return "map";
  if (value.text()) return "string " + write_json(shorten(*value.text(), LONGEST_QUOTE));
  const std::string text = write_json(value);
  if (value.boolean()) return fmt::format("boolean `{}`", text);
  const bool is_whole = value.integer<std::uint64_t>() || value.integer<std::int64_t>();
  return fmt::format("{} `{}`", is_whole ? "integer" : "floating point", text);
}

JsonFault record_fault(std::string message, std::size_t offset) {
  return {.kind = JsonFault::Kind::record, .message = std::move(message), .offset = offset};
}

}  // namespace

JsonRecord::JsonRecord(const Json& value, std::string_view name, JsonRecordRules rules)
    : value_(value), name_(name), rules_(rules), object_(value.object()) {
  if (object_)
    known_.resize(object_->members().size());
  else if (rules.takes_arrays && value.array())
    array_ = value.array();
  else
    note_fault(0, json_type_fault(value, "struct " + name_));
}

const Json* JsonRecord::member(const JsonNames& names, bool is_required) {
  const std::size_t place = declared_++;
  if (array_) {
    position_ = place;
    segment_ = fmt::format("[{}]", place);
    if (place < array_->size()) return &(*array_)[place];
    if (is_required && !too_short_) too_short_ = place;
    return nullptr;
  }
  if (!object_) return nullptr;

  const Json* found = nullptr;
  const auto& members = object_->members();
  for (std::size_t i = 0; i < members.size(); ++i) {
    if (std::ranges::find(names.all(), members[i].name) == names.all().end()) continue;
    known_[i] = true;
    if (found) {
      note_fault(i,
                 record_fault(fmt::format("duplicate field `{}`", names.all().front()), members[i].name_end));
      break;
    }
    found = &members[i].value;
    position_ = i;
    segment_ = members[i].name;
  }
  if (!found && is_required)
    note_fault(AFTER_ALL_MEMBERS,
               record_fault(fmt::format("missing field `{}`", names.all().front()), value_.end));
  return found;
}

void JsonRecord::note_value_fault(JsonFault fault) {
  add_to_path(fault, segment_);
  note_fault(position_, std::move(fault));
}

void JsonRecord::note_fault(std::size_t position, JsonFault fault) {
  if (fault_ && fault_position_ <= position) return;
  fault_position_ = position;
  fault_ = std::move(fault);
}

std::optional<JsonFault> JsonRecord::first_fault() {
  if (array_ && array_->size() > declared_)
    note_fault(declared_, {.message = "trailing characters", .offset = (*array_)[declared_].begin + 1});
  if (too_short_)
    note_fault(AFTER_ALL_MEMBERS,
               record_fault(fmt::format("invalid length {}, expected struct {} with {} element{}",
                                        *too_short_, name_, declared_, declared_ == 1 ? "" : "s"),
                            value_.end));
  if (object_ && !rules_.skips_unknown) {
    const auto unknown = std::ranges::find(known_, false);
    if (unknown != known_.end()) {
      const auto position = static_cast<std::size_t>(unknown - known_.begin());
      const JsonMember& member = object_->members()[position];
      const std::string_view name = shorten(member.name, LONGEST_QUOTE);
      note_fault(position, record_fault(fmt::format("unknown field `{}`", name), member.name_end));
    }
  }
  return fault_;
}

JsonResult<std::string> json_text(const Json& value) {
  if (value.text()) return *value.text();
  return std::unexpected(json_type_fault(value, "a string"));
}

JsonResult<bool> json_boolean(const Json& value) {
  if (value.boolean()) return *value.boolean();
  return std::unexpected(json_type_fault(value, "a boolean"));
}

JsonResult<Json> json_value(const Json& value) {
  return value;
}

JsonFault json_type_fault(const Json& value, std::string_view expected) {
  const bool is_list = value.array() || value.object();  // is refused by its first character
  return record_fault(fmt::format("invalid type: {}, expected {}", describe(value), expected),
                      is_list ? value.begin : value.end);
}

JsonFault json_integer_fault(const Json& value, bool is_signed, int bits) {
  const std::string expected = fmt::format("{}{}", is_signed ? 'i' : 'u', bits);
  const bool is_whole = value.integer<std::uint64_t>() || value.integer<std::int64_t>();
  if (!is_whole) return json_type_fault(value, expected);
  return record_fault(fmt::format("invalid value: {}, expected {}", describe(value), expected), value.end);
}

void add_to_path(JsonFault& fault, std::string_view place) {
  const bool is_apart = !fault.path.empty() && fault.path.front() != '[';
  fault.path = fmt::format("{}{}{}", shorten(place, LONGEST_QUOTE), is_apart ? "." : "", fault.path);
}

}  // namespace vezuz_izev
