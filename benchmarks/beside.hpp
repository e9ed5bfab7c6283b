#pragma once

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>

// Measures work beside a yardstick, in turns, so that both meet the same machine. What counts is the printed
// ratio: "times" is how long the work takes where the yardstick takes 1.
namespace vezuz_izev {

template <class Work>
double seconds_of(Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

template <class Work, class Yardstick>
void run_beside(benchmark::State& state, Work work, Yardstick yardstick) {
  double work_time = 0, yardstick_time = 0;
  for (auto _ : state) {
    const double time = seconds_of(work);
    state.SetIterationTime(time);
    work_time += time;
    yardstick_time += seconds_of(yardstick);
  }
  state.counters["times"] = work_time / yardstick_time;
}

// How many MiB the process grows at most while `work` runs, seen in a child so that nothing is left over.
template <class Work>
double peak_memory_of(Work work) {
  malloc_trim(0);
  const auto peak = [&](bool does_work) {
    const pid_t child = fork();
    if (child == 0) {
      if (does_work) work();
      _exit(0);
    }
    rusage usage{};
    wait4(child, nullptr, 0, &usage);
    return static_cast<double>(usage.ru_maxrss) / 1024;
  };
  return peak(true) - peak(false);
}

}  // namespace vezuz_izev
