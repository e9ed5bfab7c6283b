#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace vezuz_izev {

// Not the system's nanoseconds, which end in 2262: a certificate without an end is valid until 9999.
using UtcTime = std::chrono::sys_time<std::chrono::microseconds>;

// Code with time limits takes a clock, so that a test can turn it.
using WallClock = std::function<UtcTime()>;
UtcTime system_time();

// The same for lifetimes that must not jump when somebody sets the time.
using SteadyTime = std::chrono::steady_clock::time_point;
using SteadyClock = std::function<SteadyTime()>;
SteadyTime steady_time();

// "2026-03-01T08:15:00.123Z"; `fraction_digits` from 0 to 9, cut and not rounded.
std::string rfc3339(UtcTime time, int fraction_digits);

// Any offset, any number of fraction digits; nothing where the text is no RFC 3339 time.
std::optional<UtcTime> parse_rfc3339(std::string_view text);

// strftime's letters: "%Y-%m-%d %H:%M UTC"; names are English under every locale. For a fixed offset add it
// to the time; the local form takes the offset that this machine's zone had at that time.
std::string format_utc(UtcTime time, const char* format);
std::string format_local(UtcTime time, const char* format);

}  // namespace vezuz_izev
