#pragma once

#include <limits>

#include "remote/sharing_state.hpp"

namespace vezuz_izev::remote {

inline constexpr char SHARE_EXPIRED_TEXT[] = "Phiên chia sẻ đã hết hạn";
inline constexpr char SHARE_ENDED_TEXT[] = "Phiên token từ xa đã kết thúc";

// By the wall clock, as a link's time is.
inline UnixSeconds now(const RemoteSharingState& state) {
  return unix_seconds(state.service->clock());
}

// The wall clock as it stands, going on by itself from here. The two machines compare their times all through
// a share, and neither setting a clock nor closing a laptop may end one, or prolong it.
WallClock clock_from_now_on(const RemoteSharingState& state);

struct ShareEnd {
  WallClock clock;
  UnixSeconds at = std::numeric_limits<UnixSeconds>::max();

  bool has_come() const { return unix_seconds(clock()) >= at; }
};

enum class Ending { stopped, expired, by_itself };  // when several have happened, the first counts

// Runs `work` and cancels it, whatever it waits for, when `stop` fires, the program ends, or the share's time
// is over.
Task<Ending> run_for_the_life_of_a_share(RemoteSharingState& state, Task<> work, Event& stop,
                                         ShareEnd end = {system_time});

}  // namespace vezuz_izev::remote
