#include "integrations/efy_com_vn/date_sign.hpp"

#include <algorithm>
#include <chrono>

#include "foundation/text.hpp"

namespace vezuz_izev::efy_com_vn {
namespace {

// These take from the front of the text.

bool take(std::string_view& text, char character) {
  if (!text.starts_with(character)) return false;
  text.remove_prefix(1);
  return true;
}

std::optional<unsigned> take_digits(std::string_view& text, std::size_t most) {
  const std::string_view front = text.substr(0, most);
  const std::string_view digits(front.begin(), std::ranges::find_if_not(front, is_ascii_digit));
  text.remove_prefix(digits.size());
  return parse_decimal<unsigned>(digits);
}

std::optional<unsigned> take_field(std::string_view& text, std::optional<char> separator) {
  if (separator && !take(text, *separator)) return std::nullopt;
  text = trim(text);
  return take_digits(text, 2);
}

// Without its sign, on which no leap year depends.
std::optional<unsigned> take_year(std::string_view& text) {
  text = trim(text);
  const bool has_sign = take(text, '+') || take(text, '-');
  return take_digits(text, has_sign ? text.size() : 4);
}

bool is_date_and_time(std::string_view text) {
  if (text.empty() || !is_ascii_digit(text.back())) return false;  // or trimming would forgive a blank end
  const auto year = take_year(text), month = take_field(text, '-'), day = take_field(text, '-');
  const auto hour = take_field(text, {}), minute = take_field(text, ':'), second = take_field(text, ':');
  if (!year || !month || !day || !hour || !minute || !second || !text.empty()) return false;
  const std::chrono::year like_year(static_cast<int>(*year % 400));  // the calendar repeats itself
  return (like_year / std::chrono::month(*month) / std::chrono::day(*day)).ok() && *hour <= 23 &&
         *minute <= 59 && *second <= 60;
}

}  // namespace

Result<> check_date_sign(std::string_view text) {
  if (is_date_and_time(text)) return {};
  return failure("INVALID_DATE", "DateSign has an invalid format");
}

}  // namespace vezuz_izev::efy_com_vn
