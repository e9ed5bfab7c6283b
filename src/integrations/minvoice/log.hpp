#pragma once

#include <fmt/format.h>

#include "signing/request_steps.hpp"

// What the person at the terminal reads.
namespace vezuz_izev::minvoice {

// Without its control characters, or with `replacement` for each. What is not UTF-8 becomes U+FFFD.
std::string printable(std::string_view text, std::string_view replacement = "");

// One line on standard error. Control characters are replaced: a page's text can neither begin a line of its
// own nor steer the terminal.
void write_log_line(std::string_view line);

template <class... Values>
void log_line(fmt::format_string<Values...> format, Values&&... values) {
  write_log_line(fmt::format(format, std::forward<Values>(values)...));
}

// Writes the timing lines of one job, all under the next trace number.
StageReport new_minvoice_trace(std::string_view flow);

template <class T>
Task<Result<T>> timed(const StageReport& trace, std::string_view stage, Task<Result<T>> step) {
  const StageTimer timer(trace, stage);
  auto result = co_await std::move(step);
  timer.end(result ? "ok" : "error");
  co_return result;
}

}  // namespace vezuz_izev::minvoice
