#include "async/process.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

Command shell(std::string script) {
  return {.arguments = {"sh", "-c", std::move(script)}};
}

TEST(Commands, return_their_status_and_both_outputs) {
  const auto outcome = run_command(shell("echo out; echo error >&2; cat; exit 3"));
  ASSERT_TRUE(outcome);
  EXPECT_EQ(outcome->exit_code, 3);
  EXPECT_EQ(outcome->output, "out\n");
  EXPECT_EQ(outcome->error_output, "error\n");
}

TEST(Commands, that_do_not_exist_cannot_be_started) {
  const auto outcome = run_command({.arguments = {"/no/such/program"}});
  ASSERT_FALSE(outcome);
  EXPECT_EQ(outcome.error().message, "No such file or directory");
}

// A port held by a forgotten child would stop the next start.
TEST(Commands, inherit_no_descriptor) {
  const int inheritable = open("/dev/null", O_RDONLY);
  const auto outcome = run_command(shell("ls /proc/$$/fd"));
  close(inheritable);
  EXPECT_EQ(outcome->output, "0\n1\n2\n");
}

// `certutil`, for one, asks there for a password and waits.
TEST(Commands, have_no_terminal_to_ask_on) {
  const auto outcome = run_command(shell("echo $$ $(cut -d' ' -f6 /proc/$$/stat)"));
  const auto space = outcome->output.find(' ');
  EXPECT_EQ(outcome->output.substr(0, space) + '\n', outcome->output.substr(space + 1)) << "in our session";
}

TEST(Commands, whose_end_cannot_be_noticed_are_not_waited_for) {
  rlimit usual{};
  getrlimit(RLIMIT_NOFILE, &usual);
  rlimit scarce = usual;
  const int lowest = dup(STDIN_FILENO);
  close(lowest);
  scarce.rlim_cur = static_cast<rlim_t>(lowest) + 4;  // enough for the pipes
  setrlimit(RLIMIT_NOFILE, &scarce);
  const auto outcome = run_command(shell("exit 0"));
  setrlimit(RLIMIT_NOFILE, &usual);
  ASSERT_FALSE(outcome);
  EXPECT_EQ(outcome.error().message, "Too many open files");
}

TEST(Commands, keep_only_so_much_output_but_never_block_on_it) {
  Command command = shell("head -c 3000000 /dev/zero; exit 5");
  command.output_limit = 1000;
  const auto outcome = run_command(command);
  EXPECT_EQ(outcome->output.size(), 1000u);
  EXPECT_EQ(outcome->exit_code, 5);
}

TEST(Commands, do_not_wait_for_what_they_leave_running) {
  const pid_t left = std::stoi(run_command(shell("sleep 1h & echo $!"))->output);
  EXPECT_EQ(kill(left, SIGKILL), 0);
}

// An ended process may stay as a zombie until somebody reaps it; it has no program any more.
bool process_ends(const std::string& process) {
  std::error_code gone;
  for (int i = 0; i < 3000 && !gone; ++i) {
    [[maybe_unused]] const auto program = std::filesystem::read_symlink("/proc/" + process + "/exe", gone);
    usleep(10'000);
  }
  return bool(gone);
}

std::string first_line(const std::string& text) {
  return text.substr(0, text.find('\n'));
}

TEST(Commands, are_ended_with_their_children_when_their_time_is_over) {
  Command command = shell("sleep 60 & echo $!; wait");
  command.time_limit = 300ms;
  const auto outcome = run_command(command);
  EXPECT_TRUE(outcome->timed_out);
  EXPECT_FALSE(outcome->succeeded());
  EXPECT_TRUE(process_ends(first_line(outcome->output)));
}

TEST(Commands, go_on_beyond_their_time_while_they_are_given_more) {
  Command command = shell("sleep 0.3; echo done");
  command.time_limit = 50ms;
  command.is_extended = [] { return true; };
  EXPECT_EQ(run_command(command)->output, "done\n");
}

}  // namespace
}  // namespace vezuz_izev
