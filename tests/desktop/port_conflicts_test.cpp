#include "desktop/port_conflicts.hpp"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>

#include "foundation/descriptor.hpp"
#include "tests/support/home.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::wait_until;

struct Listener {
  Listener() {
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(socket.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(listen(socket.get(), 1), 0);
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
  }

  Descriptor socket{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  std::uint16_t port = 0;
};

// Another process that listens on a port of its own.
class Occupant {
 public:
  explicit Occupant(sighandler_t when_asked_to_end = SIG_DFL) {
    const Listener listener;
    const sighandler_t before = std::signal(SIGTERM, when_asked_to_end);
    process_ = fork();
    if (process_ == 0) {
      dup2(listener.socket.get(), 3);
      closefrom(4);
      while (true) pause();
    }
    std::signal(SIGTERM, before);
    conflict = {listener.port, static_cast<std::uint32_t>(process_), "test-desktop"};
  }
  ~Occupant() {
    if (process_ > 0) end_with(SIGKILL);
  }

  // The signal that it died of, which is an earlier one where there was one.
  int end_with(int signal) {
    kill(process_, signal);
    int status = 0;
    waitpid(std::exchange(process_, 0), &status, 0);
    return WTERMSIG(status);
  }

  PortConflict conflict;

 private:
  pid_t process_;
};

class PortCheck : public testing::HomeTest {};

TEST_F(PortCheck, names_other_programs_on_the_required_ports_until_they_go) {
  Occupant occupant, bystander;
  const Listener own;
  std::atomic<int> changes = 0;
  PortWatch watch({occupant.conflict.port, own.port}, [&] { ++changes; }, 10ms);
  ASSERT_TRUE(wait_until([&] { return changes == 1; }));
  EXPECT_EQ(watch.conflicts(), PortConflicts{occupant.conflict});

  watch.set_paused(true);
  occupant.end_with(SIGKILL);
  watch.set_paused(false);
  EXPECT_TRUE(wait_until([&] { return changes == 2 && watch.conflicts().empty(); }));
}

TEST_F(PortCheck, starts_no_program_for_ports_that_are_free_or_its_own) {
  write(home / "lsof", "#!/bin/sh\necho \"$@\" >> \"$HOME/asked\"\n");
  std::filesystem::permissions(home / "lsof", std::filesystem::perms::owner_all);
  set("PATH", home);
  const Occupant unnamed;  // as one of another user: this lsof names nobody
  const Listener own;
  const PortWatch watch({unnamed.conflict.port, own.port, 1}, [] {}, 1ms);
  ASSERT_TRUE(wait_until([&] { return !read(home / "asked").empty(); }));
  std::this_thread::sleep_for(300ms);
  EXPECT_EQ(read(home / "asked"),
            "-nP -iTCP:" + std::to_string(unnamed.conflict.port) + " -sTCP:LISTEN -Fpc\n");
}

TEST_F(PortCheck, stops_only_who_is_listed_and_still_holds_the_port) {
  Occupant willing, stubborn(SIG_IGN), heir_of_number, heir_of_port;
  force_stop({willing.conflict,
              stubborn.conflict,
              {heir_of_port.conflict.port, heir_of_number.conflict.pid, "test-desktop"}});
  EXPECT_EQ(willing.end_with(SIGVTALRM), SIGTERM);
  EXPECT_EQ(stubborn.end_with(SIGVTALRM), SIGKILL);
  EXPECT_EQ(heir_of_number.end_with(SIGVTALRM), SIGVTALRM);
  EXPECT_EQ(heir_of_port.end_with(SIGVTALRM), SIGVTALRM);
}

}  // namespace
}  // namespace vezuz_izev
