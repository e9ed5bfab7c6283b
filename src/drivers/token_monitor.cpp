#include "drivers/token_monitor.hpp"

#include <fmt/format.h>
#include <sys/prctl.h>

#include <algorithm>
#include <optional>
#include <system_error>
#include <thread>

#include "viri-token/usb.hpp"
#include "viri-token/watcher.hpp"

namespace vezuz_izev {
namespace {

using Phase = TokenMonitorStatus::Phase;
using namespace std::chrono_literals;

// After a failed reading; the last one repeats until the reading succeeds or the tokens change.
constexpr std::chrono::milliseconds RETRY_DELAYS[] = {250ms, 1s, 2s, 5s};

constexpr std::chrono::milliseconds USB_INTERVAL = 500ms;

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

// The list is emptied and the next reading ordered in one step, so that a reading under way is not mistaken
// for it.
void announce_token_change(TokenInventory& inventory, TokenMonitorShared& monitor) {
  {
    std::lock_guard lock(monitor.mutex);
    if (monitor.stopped) return;
    monitor.generation = invalidate_token_registry(inventory);
    monitor.status = {Phase::detecting};
    monitor.refresh_pending = true;
  }
  monitor.changed.notify_all();
  request_repaint(monitor);
}

void request_refresh(TokenMonitorShared& monitor) {
  std::lock_guard lock(monitor.mutex);
  monitor.refresh_pending = !monitor.stopped;
}

// Waits for a change of the tokens or, after failures, for the time to try again. False once the monitor is
// stopped.
bool wait_for_refresh(TokenMonitorShared& monitor, std::size_t& failures) {
  const auto due = [&monitor] { return monitor.stopped || monitor.refresh_pending; };
  std::unique_lock lock(monitor.mutex);
  if (failures == 0)
    monitor.changed.wait(lock, due);
  else
    monitor.changed.wait_for(lock, RETRY_DELAYS[std::min(failures, std::size(RETRY_DELAYS)) - 1], due);
  if (std::exchange(monitor.refresh_pending, false)) failures = 0;
  return !monitor.stopped;
}

std::uint64_t current_generation(const TokenRegistry& registry) {
  std::shared_lock lock(registry.mutex);
  return registry.generation;
}

// The holder of an expired certificate has plugged the token in and must hear why none is listed.
TokenMonitorStatus status_without_tokens(SignerBackend& backend) {
  const std::string expired = backend.expired_certificates();
  if (expired.empty()) return {Phase::ready};
  return {Phase::failed,
          fmt::format("chứng thư đã hết hạn: {}; hãy liên hệ nơi cấp chứng thư số để gia hạn", expired)};
}

// The thread "pcsc-token-watcher", for as long as this lives.
class PcscWatcherThread {
 public:
  explicit PcscWatcherThread(TokenMonitorShared& monitor) : monitor_(monitor), thread_([this] { watch(); }) {}

  ~PcscWatcherThread() {
    watcher_.cancel();
    thread_.join();
  }

  std::optional<PcscStatus> news;  // under the monitor's mutex

 private:
  void watch() {
    name_this_thread("pcsc-token-watcher");
    auto slice = SLICE_WITHOUT_DAEMON;
    while (!watcher_.cancelled()) {
      auto status = watcher_.wait(slice);
      if (!status) continue;
      slice = status->service_running ? SLICE_WITH_DAEMON : SLICE_WITHOUT_DAEMON;
      {
        std::lock_guard lock(monitor_.mutex);
        news = std::move(status);
      }
      monitor_.changed.notify_all();
    }
  }

  TokenMonitorShared& monitor_;
  ReaderWatcher watcher_;
  std::thread thread_;
};

// What decides whether the certificates must be read again. An empty reader that comes or goes changes
// nothing.
struct Presence {
  bool pcsc_running = false;
  std::vector<ReaderStatus> cards;
  std::vector<std::string> usb_devices;

  bool operator==(const Presence&) const = default;
};

Presence presence_of(const PcscStatus& pcsc) {
  Presence presence{.pcsc_running = pcsc.service_running};
  std::ranges::copy_if(pcsc.readers, std::back_inserter(presence.cards), &ReaderStatus::card_present);
  if (!pcsc.service_running) presence.usb_devices = list_usb_tokens().value_or(std::vector<std::string>());
  return presence;
}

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
  Runtime runtime(1);
  std::size_t failures = 0;
  while (wait_for_refresh(*monitor, failures)) {
    const std::uint64_t generation = current_generation(tokens.inventory->token_registry);
    auto list = runtime.run(tokens.backend->list_tokens());
    if (!list) {
      // A token just plugged in may need a second look; that is no news for anybody.
      if (++failures > 1) publish_token_status(*monitor, generation, {Phase::failed, list.error().message});
      continue;
    }
    failures = 0;
    auto status = list->empty() ? status_without_tokens(*tokens.backend) : TokenMonitorStatus{Phase::ready};
    if (diff_token_inventory(*tokens.inventory, generation, std::move(*list)))
      publish_token_status(*monitor, generation, std::move(status));
    else
      request_refresh(*monitor);
  }
}

void run_token_presence_supervisor(TokenSource tokens, std::shared_ptr<TokenMonitorShared> monitor,
                                   bool viri_driver_enabled) {
  name_this_thread("token-presence-supervisor");
  std::optional<PcscWatcherThread> watcher;
  std::optional<PcscStatus> pcsc;  // none until the watcher has looked
  try {
    if (viri_driver_enabled)
      watcher.emplace(*monitor);
    else
      pcsc.emplace();
  } catch (const std::system_error& failure) {
    const auto generation = invalidate_token_registry(*tokens.inventory);
    publish_token_status(
        *monitor, generation,
        {Phase::failed, fmt::format("Không khởi động được bộ theo dõi USB Token: {}", failure.what())});
    return;
  }

  std::optional<Presence> known;
  while (true) {
    if (pcsc) {
      const Presence presence = presence_of(*pcsc);
      if (known != presence) announce_token_change(*tokens.inventory, *monitor);
      known = presence;
    }

    std::unique_lock lock(monitor->mutex);
    const auto has_news = [&] { return monitor->stopped || (watcher && watcher->news); };
    const bool watches_usb = pcsc && !pcsc->service_running;
    if (watches_usb)
      monitor->changed.wait_for(lock, USB_INTERVAL, has_news);
    else
      monitor->changed.wait(lock, has_news);
    if (monitor->stopped) return;
    if (watcher && watcher->news) pcsc = std::exchange(watcher->news, std::nullopt);
  }
}

}  // namespace vezuz_izev
