#pragma once

#include "async/async.hpp"
#include "foundation/result.hpp"

// Other programs. A child gets no descriptor of ours from 3 up, reads nothing (its input is empty, and it has
// no terminal) and, when its time is over, goes together with all that it started.
namespace vezuz_izev {

struct Command {
  std::vector<std::string> arguments;  // the program first; a name without "/" is looked for in PATH
  std::optional<Milliseconds> time_limit;
  std::function<bool()> is_extended = nullptr;  // asked when the time is over; true gives as much again
  std::size_t output_limit = 1 << 20;  // kept of each of its two outputs; the rest is read and dropped
};

struct CommandOutcome {
  int exit_code = -1;  // -1 when a signal or the time limit ended it
  bool timed_out = false;
  std::string output;
  std::string error_output;

  bool succeeded() const { return exit_code == 0; }
};

// Runs a program to its end. It fails, with the system's own text, only when the program cannot be started.
Result<CommandOutcome> run_command(const Command& command);

// Starts a program that outlives this one and writes where this one does. Nobody collects its end, so this is
// for a program's last acts.
Result<> leave_running(const std::vector<std::string>& arguments);

}  // namespace vezuz_izev
