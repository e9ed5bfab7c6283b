#include "telemetry/telemetry.hpp"

#include <algorithm>
#include <memory>
#include <mutex>

#include "foundation/text.hpp"
#include "foundation/url.hpp"

namespace vezuz_izev {
namespace {

std::mutex sender_mutex;
std::shared_ptr<const TelemetrySender> current_sender;

bool is_plain(char character) {
  return is_ascii_letter(character) || is_ascii_digit(character) ||
         std::string_view("+-._").contains(character);
}

}  // namespace

void set_telemetry_sender(TelemetrySender sender) {
  std::lock_guard lock(sender_mutex);
  current_sender = sender ? std::make_shared<const TelemetrySender>(std::move(sender)) : nullptr;
}

void send_telemetry_event(const TelemetryEvent& event) {
  std::shared_ptr<const TelemetrySender> sender;
  {
    std::lock_guard lock(sender_mutex);
    sender = current_sender;
  }
  if (sender) (*sender)(event);
}

std::string sanitize_telemetry_value(std::string_view text, std::string_view fallback) {
  const bool acceptable = text.size() <= 64 && std::ranges::all_of(text, is_plain);
  return std::string(acceptable ? text : fallback);
}

std::string telemetry_origin_label(std::string_view origin) {
  if (origin == "none" || origin == "pkcs11") return std::string(origin);
  if (origin.size() > 256) return "other";
  const auto url = parse_url(origin);
  const bool canonical = url && (url->scheme == "http" || url->scheme == "https") && url->origin() == origin;
  return canonical ? std::string(origin) : "other";
}

}  // namespace vezuz_izev
