#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "foundation/time.hpp"

namespace vezuz_izev {

struct TelemetryEvent {
  std::string event;
  std::string operation;
  std::string error_code = "none";
  std::string token_type = "unknown";
  std::string origin = "none";
  std::uint64_t token_count = 0;
  std::uint64_t item_count = 0;
  std::chrono::milliseconds duration{0};
};

// Hands the event to the sender, without waiting and without ever failing. Without a sender it is dropped.
void send_telemetry_event(const TelemetryEvent& event);

// From now on events go to the maker's service, under the identifier that is kept beside the state file. Does
// nothing when VEZUZ_IZEV_TELEMETRY_DISABLED says so, or when a new identifier cannot be stored.
void start_telemetry(const std::filesystem::path& state_path, SteadyClock clock = steady_time);

using TelemetrySender = std::function<void(const TelemetryEvent&)>;
void set_telemetry_sender(TelemetrySender sender);

// The text itself when it is at most 64 characters of A-Z a-z 0-9 + - . _, else the fallback.
std::string sanitize_telemetry_value(std::string_view text, std::string_view fallback);

// "none", "pkcs11" and canonical web origins stay; anything else becomes "other".
std::string telemetry_origin_label(std::string_view origin);

}  // namespace vezuz_izev
