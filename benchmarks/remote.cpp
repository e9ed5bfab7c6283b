#include "benchmarks/beside.hpp"
#include "tests/support/paired_machines.hpp"

// What the way to another machine adds to a signature, beside the same signature where the token is. Both
// people answer at once and the token is in memory; "added_ms" is the difference.
namespace vezuz_izev {
namespace {

constexpr int SIGNATURES = 1000;

void sign_through_another_machine(benchmark::State& state) {
  testing::PairedMachines machines;
  machines.pair(SIGNATURES);

  const auto sign_on = [&](const testing::Machine& machine) {
    Caller caller = machines.caller();
    caller.service = machine.service;
    if (machines.sign(caller) != "signed") std::abort();
  };
  auto remotely = [&] { sign_on(machines.requester); };
  auto locally = [&] { sign_on(machines.holder); };
  double added = 0;
  run_beside(state, [&] { added += seconds_of(remotely); }, [&] { added -= seconds_of(locally); });
  state.counters["added_ms"] = 1000 * added / SIGNATURES;
}
BENCHMARK(sign_through_another_machine)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(SIGNATURES)
    ->UseManualTime();

}  // namespace
}  // namespace vezuz_izev
