#include "remote/share_lifetime.hpp"

#include <ctime>

namespace vezuz_izev {

SteadyTime time_since_boot() {
  timespec time{};
  clock_gettime(CLOCK_BOOTTIME, &time);
  return SteadyTime(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec));
}

namespace remote {
namespace {

Task<> watch(RemoteSharingState& state, TaskHandle work, Event& stop, const ShareEnd& end, Ending& ending) {
  const auto executor = co_await asio::this_coro::executor;
  while (!stop.fired() && !state.closing.fired() && !end.has_come() && !work.finished().fired()) {
    Deadline next_look(executor, state.limits.look_around);
    co_await first_of(stop, state.closing, work.finished(), next_look.passed());
  }
  if (stop.fired() || state.closing.fired())
    ending = Ending::stopped;
  else if (end.has_come())
    ending = Ending::expired;
}

}  // namespace

WallClock clock_from_now_on(const RemoteSharingState& state) {
  return [time = state.service->clock(), begun = state.passing_time(), passing_time = state.passing_time] {
    return time + std::chrono::floor<UtcTime::duration>(passing_time() - begun);
  };
}

Task<Ending> run_for_the_life_of_a_share(RemoteSharingState& state, Task<> work, Event& stop, ShareEnd end) {
  Ending ending = Ending::by_itself;
  co_await run_beside(std::move(work),
                      [&](TaskHandle running) { return watch(state, running, stop, end, ending); });
  co_return ending;
}

}  // namespace remote
}  // namespace vezuz_izev
