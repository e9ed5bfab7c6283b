#include "remote/share_board.hpp"

#include <algorithm>

#include "remote/wire/unix_time.hpp"

namespace vezuz_izev {

std::vector<RemoteShareEvent> ShareBoard::take_events() {
  std::lock_guard lock(mutex_);
  return std::exchange(events_, {});
}

std::vector<SharedMachineRow> ShareBoard::shared_machines(UtcTime now) const {
  std::vector<SharedMachineRow> rows;
  std::lock_guard lock(mutex_);
  for (const auto& [key, share] : shares_) {
    const remote::UnixSeconds time_left = share.row.expires_at - remote::unix_seconds(share.clock());
    if (time_left <= 0) continue;
    rows.push_back(share.row);
    rows.back().expires_at = remote::unix_seconds(now) + time_left;
  }
  std::ranges::sort(rows, {},
                    [](const auto& row) { return std::tie(row.peer_name, row.requester_ip, row.key); });
  return rows;
}

bool ShareBoard::request_share_disconnect(const std::string& key) {
  std::lock_guard lock(mutex_);
  const auto share = shares_.find(key);
  if (share == shares_.end()) return false;
  share->second.disconnect->fire();
  return true;
}

void ShareBoard::push_remote_share_event(RemoteShareEvent event) {
  {
    std::lock_guard lock(mutex_);
    events_.push_back(std::move(event));
  }
  wake_share_window();
}

void ShareBoard::show(SharedMachineRow row, std::shared_ptr<CancellationSignal> disconnect, WallClock clock) {
  {
    std::lock_guard lock(mutex_);
    Share& share = shares_[row.key];
    share = {std::move(row), std::move(disconnect), std::move(clock)};
  }
  wake_share_window();
}

void ShareBoard::remove(const std::string& key) {
  {
    std::lock_guard lock(mutex_);
    shares_.erase(key);
  }
  wake_share_window();
}

void ShareBoard::wake_share_window() const {
  if (wake_window_) wake_window_();
}

}  // namespace vezuz_izev
