#include "async/process.hpp"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <system_error>

#include "foundation/descriptor.hpp"

namespace vezuz_izev {
namespace {

std::unexpected<ServiceError> start_failure(int error) {
  return failure("command_not_started", std::generic_category().message(error));
}

// The program leads a session of its own. So all that it starts can be ended with it, and it finds no
// terminal to ask for a password on, where it would wait for ever.
Result<pid_t> spawn_program(const std::vector<std::string>& arguments, int output, int error_output) {
  if (arguments.empty()) return start_failure(EINVAL);
  std::vector<char*> texts;
  texts.reserve(arguments.size() + 1);
  for (const std::string& argument : arguments) texts.push_back(const_cast<char*>(argument.c_str()));
  texts.push_back(nullptr);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&files, error_output, STDERR_FILENO);
  posix_spawn_file_actions_addclosefrom_np(&files, 3);

  // Blocked and ignored signals would be inherited; a child expects neither.
  sigset_t none, all;
  sigemptyset(&none);
  sigfillset(&all);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  pid_t process = 0;
  const int error = posix_spawnp(&process, texts[0], &files, &attributes, texts.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  if (error != 0) return start_failure(error);
  return process;
}

void end(pid_t process) {
  kill(-process, SIGKILL);
}

int reap(pid_t process) {
  siginfo_t status{};
  while (waitid(P_PID, process, &status, WEXITED) != 0 && errno == EINTR) {
  }
  return status.si_code == CLD_EXITED ? status.si_status : -1;
}

// The reading end of a pipe; what does not fit is read all the same, or the child would wait for ever.
struct Capture {
  Descriptor read_end, write_end;
  std::string text;

  bool open() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return false;
    read_end = Descriptor(ends[0]);
    write_end = Descriptor(ends[1]);
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    return true;
  }

  void read_available(std::size_t limit) {
    std::array<char, 16384> block;
    while (read_end.get() >= 0) {
      const ssize_t size = read(read_end.get(), block.data(), block.size());
      if (size < 0 && errno == EINTR) continue;
      if (size < 0 && errno == EAGAIN) return;
      if (size <= 0) return read_end.close();
      text.append(block.data(), std::min<std::size_t>(size, limit - text.size()));
    }
  }
};

int milliseconds_until(std::optional<std::chrono::steady_clock::time_point> deadline) {
  if (!deadline) return -1;
  const auto left = std::chrono::ceil<Milliseconds>(*deadline - std::chrono::steady_clock::now()).count();
  return static_cast<int>(std::clamp<long long>(left, 0, 1 << 30));
}

}  // namespace

Result<CommandOutcome> run_command(const Command& command) {
  Capture output, error_output;
  if (!output.open() || !error_output.open()) return start_failure(errno);

  std::optional<std::chrono::steady_clock::time_point> deadline;
  if (command.time_limit) deadline = std::chrono::steady_clock::now() + *command.time_limit;

  const auto child = spawn_program(command.arguments, output.write_end.get(), error_output.write_end.get());
  if (!child) return pass_on(child);

  // What the child leaves running may hold the pipes open, so its own end decides.
  const Descriptor exit_notice(static_cast<int>(syscall(SYS_pidfd_open, *child, 0)));
  if (exit_notice.get() < 0) {
    const int reason = errno;
    end(*child);
    reap(*child);
    return start_failure(reason);
  }
  output.write_end.close();
  error_output.write_end.close();

  CommandOutcome outcome;
  while (true) {
    std::array<pollfd, 3> events{pollfd{exit_notice.get(), POLLIN, 0},
                                 pollfd{output.read_end.get(), POLLIN, 0},
                                 pollfd{error_output.read_end.get(), POLLIN, 0}};
    const int ready = poll(events.data(), events.size(), milliseconds_until(deadline));
    if (ready == 0 && command.is_extended && command.is_extended()) {
      *deadline += *command.time_limit;
    } else if (ready == 0) {
      outcome.timed_out = true;
      end(*child);
      deadline.reset();
    }
    output.read_available(command.output_limit);
    error_output.read_available(command.output_limit);
    if (ready > 0 && events[0].revents != 0) break;
  }
  outcome.exit_code = reap(*child);
  output.read_available(command.output_limit);
  error_output.read_available(command.output_limit);
  outcome.output = std::move(output.text);
  outcome.error_output = std::move(error_output.text);
  return outcome;
}

Result<> leave_running(const std::vector<std::string>& arguments) {
  auto started = spawn_program(arguments, STDOUT_FILENO, STDERR_FILENO);
  if (!started) return pass_on(started);
  return {};
}

}  // namespace vezuz_izev
