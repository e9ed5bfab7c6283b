#pragma once

#include <limits>

#include "remote/sharing_state.hpp"

namespace vezuz_izev::remote {

inline constexpr char SHARE_EXPIRED_TEXT[] = "Phiên chia sẻ đã hết hạn";

inline UnixSeconds now(const RemoteSharingState& state) {
  return unix_seconds(state.service->clock());
}

enum class Ending { stopped, expired, by_itself };  // when several have happened, the first counts

// Runs `work` and cancels it, whatever it waits for, when `stop` fires or the share's time is over. The end
// is read from the wall clock, which goes on while the machine sleeps.
Task<Ending> run_for_the_life_of_a_share(const RemoteSharingState& state, Task<> work, Event& stop,
                                         UnixSeconds expires_at = std::numeric_limits<UnixSeconds>::max());

}  // namespace vezuz_izev::remote
