#include <fmt/format.h>
#include <pthread.h>

#include <mutex>
#include <semaphore>
#include <thread>

#include "foundation/encoding.hpp"
#include "foundation/files.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"
#include "net/client.hpp"
#include "settings/settings.hpp"
#include "telemetry/telemetry.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t MOST_TOKENS = 64;
constexpr std::uint64_t MOST_ITEMS = 256;
constexpr Milliseconds LONGEST_DURATION = 24h;

// Any page can cause events, as fast as it likes. Each has a thread, and costs the service a connection:
// those without a place, or beyond what a person's tokens can cause, are dropped.
std::counting_semaphore<> places_under_way(32);
constexpr int MOST_A_MINUTE = 240;  // two for each signature, of which tokens make two a second

class EventsOfThisMinute {
 public:
  explicit EventsOfThisMinute(SteadyClock clock) : clock_(std::move(clock)), begun_(clock_()) {}

  bool have_room() {
    const SteadyTime now = clock_();
    std::lock_guard lock(mutex_);
    if (now - begun_ >= 1min) {
      begun_ = now;
      count_ = 0;
    }
    return ++count_ <= MOST_A_MINUTE;
  }

 private:
  const SteadyClock clock_;
  std::mutex mutex_;
  SteadyTime begun_;
  int count_ = 0;
};

bool telemetry_disabled() {
  const char* const value = std::getenv("VEZUZ_IZEV_TELEMETRY_DISABLED");
  if (!value) return false;
  const std::string word = ascii_lower(trim(value));
  return word == "1" || word == "yes" || word == "true";
}

struct Installation {
  std::string id;
  bool is_new = false;
};

std::optional<Installation> identify_installation(const std::filesystem::path& directory) {
  const std::filesystem::path file = directory / "telemetry-installation-id";
  if (const auto known = parse_uuid(trim(read_file(file).value_or(""))))
    return Installation{.id = format_uuid(*known)};

  std::error_code ignored;  // the file's own failure tells
  std::filesystem::create_directories(directory, ignored);
  Installation made{.id = new_uuid(), .is_new = true};
  if (!replace_private_file(file, made.id)) return std::nullopt;
  return made;
}

std::string write_event(const TelemetryEvent& event, const std::string& installation_id) {
  return write_json(JsonObject{
      {"schemaVersion", 1},
      {"event", event.event},
      {"installationId", installation_id},
      {"buildVersion", settings::BUILD_STAMP},
      {"os", "linux"},
      {"arch", "x86_64"},
      {"operation", event.operation},
      {"errorCode", event.error_code},
      {"tokenType", event.token_type},
      {"origin", event.origin},
      {"tokenCount", std::min(event.token_count, MOST_TOKENS)},
      {"itemCount", std::min(event.item_count, MOST_ITEMS)},
      {"durationMs", std::min(event.duration, LONGEST_DURATION).count()},
  });
}

void post_telemetry(std::string body) {
  pthread_setname_np(pthread_self(), "signer-telemetr");  // all that fits of "signer-telemetry"
  std::ignore =
      fetch_now({.method = "POST",
                 .url = fmt::format("https://{}/v1/events", settings::TELEMETRY_HOST),
                 .headers = {{"User-Agent", "vezuz-izev/0.1.0"}, {"Content-Type", "application/json"}},
                 .body = std::move(body),
                 .connect_limit = 2s,
                 .total_limit = 4s,
                 .ignores_body = true});
  places_under_way.release();
}

// Not on the runtime, whose end waits for what has begun there.
void post_unwaited(std::string body) {
  if (!places_under_way.try_acquire()) return;
  try {
    std::thread(post_telemetry, std::move(body)).detach();
  } catch (const std::system_error&) {
    places_under_way.release();
  }
}

}  // namespace

void start_telemetry(const std::filesystem::path& state_path, SteadyClock clock) {
  if (telemetry_disabled()) return;
  const auto installation = identify_installation(state_path.parent_path());
  if (!installation) return;

  set_telemetry_sender([id = installation->id, events = std::make_shared<EventsOfThisMinute>(
                                                   std::move(clock))](const TelemetryEvent& event) {
    if (events->have_room()) post_unwaited(write_event(event, id));
  });
  if (installation->is_new)
    send_telemetry_event({.event = "app_installed", .operation = "app", .token_type = "none"});
  send_telemetry_event({.event = "app_started", .operation = "app", .token_type = "none"});
}

}  // namespace vezuz_izev
