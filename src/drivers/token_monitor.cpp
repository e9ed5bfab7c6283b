#include "drivers/token_monitor.hpp"

#include <fmt/format.h>
#include <sys/prctl.h>

#include <algorithm>
#include <optional>
#include <system_error>
#include <thread>

#include "viri-token/watcher.hpp"

namespace vezuz_izev {
namespace {

using Phase = TokenMonitorStatus::Phase;
using namespace std::chrono_literals;

// While a token that is plugged in is missing from the list; the last one repeats. Whatever repeats for ever
// touches no card.
constexpr std::chrono::milliseconds RETRY_DELAYS[] = {250ms, 1s, 2s, 5s};

constexpr std::chrono::milliseconds USB_INTERVAL = 500ms;

// A machine's clock may be set, and it may sleep.
constexpr auto BETWEEN_LOOKS_AT_THE_CLOCK = 1min;

// A daemon that runs tells of every change, its own end included. One that does not must be looked for.
constexpr std::chrono::milliseconds SLICE_WITH_DAEMON = 10s;
constexpr std::chrono::milliseconds SLICE_WITHOUT_DAEMON = 500ms;

// The kernel keeps the first 15 characters.
void name_this_thread(const char* name) {
  prctl(PR_SET_NAME, name);
}

void request_repaint(const TokenMonitorShared& monitor) {
  if (monitor.request_repaint) monitor.request_repaint();
}

// The list is cut down to what is still known and the next reading ordered in one step, so that a reading
// under way is not mistaken for it.
void announce_token_change(TokenInventory& inventory, std::vector<TokenCertificateEntry> known,
                           TokenMonitorShared& monitor) {
  {
    std::lock_guard lock(monitor.mutex);
    if (monitor.stopped) return;
    monitor.generation = invalidate_token_registry(inventory, std::move(known));
    monitor.status = {Phase::detecting};
    monitor.refresh_pending = true;
  }
  monitor.changed.notify_all();
  request_repaint(monitor);
}

void request_refresh(TokenMonitorShared& monitor) {
  {
    std::lock_guard lock(monitor.mutex);
    monitor.refresh_pending = !monitor.stopped;
  }
  monitor.changed.notify_all();
}

// Of those that had not ended at the last look.
std::chrono::nanoseconds until_next_end(const TokenSource& tokens, UtcTime last_look) {
  const UtcTime now = tokens.clock();
  std::chrono::nanoseconds left = BETWEEN_LOOKS_AT_THE_CLOCK;
  for (const TokenCertificateEntry& entry : snapshot_local_tokens(tokens.inventory->token_registry))
    if (const auto end = parse_rfc3339(entry.certificate_not_after.value_or("")); end && *end > last_look)
      left = std::min<std::chrono::nanoseconds>(left, *end - now);
  return left;
}

// Waits for a change of the tokens, for the end of a certificate or, after vain looks, for the time to look
// again. False once the monitor is stopped.
bool wait_for_refresh(TokenMonitorShared& monitor, const TokenSource& tokens, UtcTime last_look,
                      std::size_t& vain_looks) {
  const auto due = [&monitor] { return monitor.stopped || monitor.refresh_pending; };
  const std::chrono::nanoseconds pause =
      vain_looks == 0 ? until_next_end(tokens, last_look)
                      : RETRY_DELAYS[std::min(vain_looks, std::size(RETRY_DELAYS)) - 1];
  std::unique_lock lock(monitor.mutex);
  monitor.changed.wait_for(lock, pause, due);
  if (std::exchange(monitor.refresh_pending, false)) vain_looks = 0;
  return !monitor.stopped;
}

// The thread "pcsc-token-watcher", for as long as this lives.
class PcscWatcherThread {
 public:
  explicit PcscWatcherThread(TokenMonitorShared& monitor) : monitor_(monitor), thread_([this] { watch(); }) {}

  ~PcscWatcherThread() {
    watcher_.cancel();
    thread_.join();
  }

  // Under the monitor's mutex.
  bool has_news = false;
  bool daemon_runs = false;

 private:
  void watch() {
    name_this_thread("pcsc-token-watcher");
    auto slice = SLICE_WITHOUT_DAEMON;
    while (!watcher_.cancelled()) {
      const auto status = watcher_.wait(slice);
      if (!status) continue;
      slice = status->service_running ? SLICE_WITH_DAEMON : SLICE_WITHOUT_DAEMON;
      {
        std::lock_guard lock(monitor_.mutex);
        has_news = true;
        daemon_runs = status->service_running;
      }
      monitor_.changed.notify_all();
    }
  }

  TokenMonitorShared& monitor_;
  ReaderWatcher watcher_;
  std::thread thread_;
};

}  // namespace

TokenMonitorStatus token_monitor_status(TokenMonitorShared& monitor) {
  std::lock_guard lock(monitor.mutex);
  return monitor.status;
}

void publish_token_status(TokenMonitorShared& monitor, std::uint64_t generation, TokenMonitorStatus status) {
  {
    std::lock_guard lock(monitor.mutex);
    if (monitor.stopped || generation < monitor.generation) return;
    monitor.generation = generation;
    monitor.status = std::move(status);
  }
  monitor.changed.notify_all();
  request_repaint(monitor);
}

void stop_token_monitor(TokenMonitorShared& monitor) {
  {
    std::lock_guard lock(monitor.mutex);
    monitor.stopped = true;
    monitor.refresh_pending = false;
  }
  monitor.changed.notify_all();
}

void run_token_certificate_refresh(TokenSource tokens, std::shared_ptr<TokenMonitorShared> monitor) {
  name_this_thread("token-certificate-refresh");
  tokens.backend->when_outdated([known = std::weak_ptr(monitor)] {
    if (const auto shown = known.lock()) request_refresh(*shown);
  });
  Runtime runtime(1);
  std::size_t vain_looks = 0;
  UtcTime last_look = tokens.clock();
  while (wait_for_refresh(*monitor, tokens, last_look, vain_looks)) {
    last_look = tokens.clock();
    const std::uint64_t generation = current_generation(tokens.inventory->token_registry);
    // When one has ended, a new one may have stood on its token for weeks.
    const auto known = snapshot_local_tokens(tokens.inventory->token_registry);
    const bool one_had_ended = a_certificate_has_ended(known, last_look);
    TokenSurvey survey = runtime.run(tokens.backend->survey_tokens(one_had_ended));
    const bool one_ended_meanwhile = !one_had_ended && a_certificate_has_ended(known, tokens.clock());
    if (one_ended_meanwhile ||
        (survey.tokens && !diff_token_inventory(*tokens.inventory, generation, std::move(*survey.tokens)))) {
      request_refresh(*monitor);
      continue;
    }
    vain_looks = survey.may_grow ? vain_looks + 1 : 0;
    const auto phase = survey.trouble.empty() ? Phase::ready : Phase::failed;
    publish_token_status(*monitor, generation, {phase, std::move(survey.trouble)});
  }
}

void run_token_presence_supervisor(TokenSource tokens, std::shared_ptr<TokenMonitorShared> monitor,
                                   bool viri_driver_enabled) {
  name_this_thread("token-presence-supervisor");
  std::optional<PcscWatcherThread> watcher;
  try {
    if (viri_driver_enabled) watcher.emplace(*monitor);
  } catch (const std::system_error& failure) {
    const auto generation = invalidate_token_registry(*tokens.inventory);
    publish_token_status(
        *monitor, generation,
        {Phase::failed, fmt::format("Không khởi động được bộ theo dõi USB Token: {}", failure.what())});
    return;
  }

  std::optional<std::uint64_t> changes;
  while (true) {
    TokenSurvey known = tokens.backend->look_at_tokens();
    if (changes != known.changes)
      announce_token_change(*tokens.inventory,
                            std::move(known.tokens).value_or(std::vector<TokenCertificateEntry>()), *monitor);
    changes = known.changes;

    std::unique_lock lock(monitor->mutex);
    const auto has_news = [&] { return monitor->stopped || (watcher && watcher->has_news); };
    const bool nobody_tells_of_changes = !watcher || !watcher->daemon_runs;
    if (nobody_tells_of_changes)
      monitor->changed.wait_for(lock, USB_INTERVAL, has_news);
    else
      monitor->changed.wait(lock, has_news);
    if (monitor->stopped) return;
    if (watcher) watcher->has_news = false;
  }
}

}  // namespace vezuz_izev
