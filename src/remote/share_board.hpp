#pragma once

#include <variant>

#include "async/async.hpp"
#include "foundation/time.hpp"

// What the window sees of the shares of both roles.
namespace vezuz_izev {

namespace share_event {

struct LinkReady {
  std::string link;
};
struct ShareFailed {  // a requester's share, before any holder had accepted it
  std::string text;
};
struct Connected {
  std::string peer_name;
};
struct Reconnecting {
  std::string peer_name;
  std::uint32_t attempt = 1;
};
struct Ended {
  std::string text;
};

}  // namespace share_event

// Names and closing texts may come from the other machine, as they were sent.
using RemoteShareEvent = std::variant<share_event::LinkReady, share_event::ShareFailed,
                                      share_event::Connected, share_event::Reconnecting, share_event::Ended>;

// A machine that signs with this one's tokens.
struct SharedMachineRow {
  std::string key;
  std::string peer_name;
  std::string requester_ip;
  std::vector<std::string> origins;
  std::optional<std::uint32_t> reconnection_attempt;  // none while it is connected
  std::int64_t expires_at = 0;                        // Unix seconds
  std::uint32_t max_signatures = 0;
  std::uint32_t remaining_signatures = 0;
};

// Safe from any thread. Every change wakes the window.
class ShareBoard {
 public:
  explicit ShareBoard(std::function<void()> wake_window) : wake_window_(std::move(wake_window)) {}

  // ---- For the window

  std::vector<RemoteShareEvent> take_events();  // in the order in which they happened

  // By name and address. A share whose time is over is left out, and ends by itself.
  std::vector<SharedMachineRow> shared_machines(UtcTime now) const;

  // False when there is no such share. Its row stays until its session has ended.
  bool request_share_disconnect(const std::string& key);

  // ---- For the sessions

  void push_remote_share_event(RemoteShareEvent event);
  // New, or changed. The row's end is a time of the share's own clock.
  void show(SharedMachineRow row, std::shared_ptr<CancellationSignal> disconnect,
            WallClock clock = system_time);
  void remove(const std::string& key);
  void wake_share_window() const;

 private:
  struct Share {
    SharedMachineRow row;
    std::shared_ptr<CancellationSignal> disconnect;
    WallClock clock;
  };

  const std::function<void()> wake_window_;
  mutable std::mutex mutex_;
  std::vector<RemoteShareEvent> events_;
  std::map<std::string, Share> shares_;
};

}  // namespace vezuz_izev
