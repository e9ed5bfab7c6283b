#include "remote/share_lifetime.hpp"

namespace vezuz_izev::remote {
namespace {

Task<> watch(const RemoteSharingState& state, TaskHandle work, Event& stop, UnixSeconds expires_at,
             Ending& ending) {
  const auto executor = co_await asio::this_coro::executor;
  while (!stop.fired() && now(state) < expires_at && !work.finished().fired()) {
    Deadline next_look(executor, state.limits.look_around);
    co_await first_of(stop, work.finished(), next_look.passed());
  }
  if (stop.fired())
    ending = Ending::stopped;
  else if (now(state) >= expires_at)
    ending = Ending::expired;
}

}  // namespace

Task<Ending> run_for_the_life_of_a_share(const RemoteSharingState& state, Task<> work, Event& stop,
                                         UnixSeconds expires_at) {
  Ending ending = Ending::by_itself;
  co_await run_beside(std::move(work),
                      [&](TaskHandle running) { return watch(state, running, stop, expires_at, ending); });
  co_return ending;
}

}  // namespace vezuz_izev::remote
