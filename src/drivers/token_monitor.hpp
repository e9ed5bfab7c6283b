#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "drivers/backend.hpp"
#include "drivers/token_inventory.hpp"

// The threads that keep the token inventory current, and what the window sees of them.
namespace vezuz_izev {

struct TokenMonitorStatus {
  enum class Phase : std::uint8_t { starting, detecting, ready, failed };

  Phase phase = Phase::starting;
  std::string error;  // for people; only with `failed`

  bool operator==(const TokenMonitorStatus&) const = default;
};

// Shared by the threads and the window through a shared_ptr.
struct TokenMonitorShared {
  std::function<void()> request_repaint;  // set before the threads start; called from any of them

  std::mutex mutex;
  std::condition_variable changed;
  TokenMonitorStatus status;
  std::uint64_t generation = 0;  // of the registry, when `status` was published
  bool refresh_pending = false;
  bool stopped = false;
};

// What the monitor threads work on. A record that embeds its inventory hands it out with itself as the owner:
// `std::shared_ptr<TokenInventory>(service, &service->tokens)`.
struct TokenSource {
  std::shared_ptr<TokenInventory> inventory;
  std::shared_ptr<SignerBackend> backend;
  WallClock clock = system_time;
};

TokenMonitorStatus token_monitor_status(TokenMonitorShared& monitor);

// Does nothing when the monitor was stopped or already shows a later generation.
void publish_token_status(TokenMonitorShared& monitor, std::uint64_t generation, TokenMonitorStatus status);

// Bodies of the threads "token-certificate-refresh" and "token-presence-supervisor". Both return soon after
// `stop_token_monitor`. Without the VIRI driver nothing goes through PC/SC, and the USB devices are watched
// instead.
void run_token_certificate_refresh(TokenSource tokens, std::shared_ptr<TokenMonitorShared> monitor);
void run_token_presence_supervisor(TokenSource tokens, std::shared_ptr<TokenMonitorShared> monitor,
                                   bool viri_driver_enabled);

void stop_token_monitor(TokenMonitorShared& monitor);

}  // namespace vezuz_izev
