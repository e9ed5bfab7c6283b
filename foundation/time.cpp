#include "foundation/time.hpp"

#include <fmt/format.h>

#include <clocale>
#include <ctime>

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono;

// `split` is gmtime_r or localtime_r.
std::string format_time(UtcTime time, const char* format, std::tm* (*split)(const std::time_t*, std::tm*)) {
  const std::time_t seconds = floor<std::chrono::seconds>(time).time_since_epoch().count();
  std::tm calendar{};
  split(&seconds, &calendar);
  static const locale_t english = ::newlocale(LC_TIME_MASK, "C", nullptr);
  char text[128];
  return {text, ::strftime_l(text, sizeof text, format, &calendar, english)};
}

// Reads exactly `digits` decimal digits off the front.
std::optional<int> take_number(std::string_view& text, std::size_t digits) {
  if (text.size() < digits) return std::nullopt;
  int value = 0;
  for (const char digit : text.substr(0, digits)) {
    if (!is_ascii_digit(digit)) return std::nullopt;
    value = value * 10 + (digit - '0');
  }
  text.remove_prefix(digits);
  return value;
}

bool take(std::string_view& text, std::string_view any_of) {
  if (text.empty() || any_of.find(text.front()) == any_of.npos) return false;
  text.remove_prefix(1);
  return true;
}

}  // namespace

SteadyTime steady_time() {
  return std::chrono::steady_clock::now();
}

UtcTime system_time() {
  return floor<microseconds>(system_clock::now());
}

std::string rfc3339(UtcTime time, int fraction_digits) {
  std::string text = format_utc(time, "%Y-%m-%dT%H:%M:%S");
  if (fraction_digits > 0) {
    const auto fraction = nanoseconds(time - floor<seconds>(time)).count();
    text += '.' + fmt::format("{:09}", fraction).substr(0, static_cast<std::size_t>(fraction_digits));
  }
  return text + 'Z';
}

std::optional<UtcTime> parse_rfc3339(std::string_view text) {
  const auto years = take_number(text, 4);
  if (!years || !take(text, "-")) return std::nullopt;
  const auto months = take_number(text, 2);
  if (!months || !take(text, "-")) return std::nullopt;
  const auto days = take_number(text, 2);
  if (!days || !take(text, "Tt ")) return std::nullopt;
  const auto hour = take_number(text, 2);
  if (!hour || !take(text, ":")) return std::nullopt;
  const auto minute = take_number(text, 2);
  if (!minute || !take(text, ":")) return std::nullopt;
  const auto second = take_number(text, 2);
  if (!second) return std::nullopt;

  microseconds fraction{0};
  if (take(text, ".")) {
    std::int64_t unit = 100'000;
    std::size_t digits = 0;
    while (!text.empty() && is_ascii_digit(text.front())) {
      fraction += microseconds((text.front() - '0') * unit);
      unit /= 10;
      ++digits;
      text.remove_prefix(1);
    }
    if (digits == 0) return std::nullopt;
  }

  minutes offset{0};
  if (!take(text, "Zz")) {
    const bool behind = text.starts_with('-');
    if (!take(text, "+-")) return std::nullopt;
    const auto offset_hours = take_number(text, 2);
    if (!offset_hours || !take(text, ":")) return std::nullopt;
    const auto offset_minutes = take_number(text, 2);
    if (!offset_minutes || *offset_hours > 23 || *offset_minutes > 59) return std::nullopt;
    offset = hours(*offset_hours) + minutes(*offset_minutes);
    if (behind) offset = -offset;
  }

  const year_month_day date{year(*years), month(static_cast<unsigned>(*months)),
                            day(static_cast<unsigned>(*days))};
  const bool leap_second = *second == 60;
  if (!text.empty() || !date.ok() || *hour > 23 || *minute > 59 || *second > 60) return std::nullopt;
  const auto whole = sys_days(date) + hours(*hour) + minutes(*minute) + seconds(leap_second ? 59 : *second);
  return whole + fraction - offset;
}

std::string format_utc(UtcTime time, const char* format) {
  return format_time(time, format, gmtime_r);
}

std::string format_local(UtcTime time, const char* format) {
  ::tzset();  // localtime_r alone may not look at the zone
  return format_time(time, format, localtime_r);
}

}  // namespace vezuz_izev
