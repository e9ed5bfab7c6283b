#include "desktop/port_conflicts.hpp"

#include <gmock/gmock.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>
#include <deque>

#include "foundation/descriptor.hpp"
#include "tests/support/private_network.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::wait_until;

// On a free port of any address, even of one that this machine does not have.
struct Listener {
  explicit Listener(const char* where = "127.0.0.1") {
    const addrinfo numeric{.ai_flags = AI_NUMERICHOST};
    addrinfo* address = nullptr;
    EXPECT_EQ(getaddrinfo(where, nullptr, &numeric, &address), 0);
    socket = Descriptor(::socket(address->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int yes = 1;
    setsockopt(socket.get(), SOL_IP, IP_FREEBIND, &yes, sizeof yes);
    EXPECT_EQ(bind(socket.get(), address->ai_addr, address->ai_addrlen), 0) << where;
    EXPECT_EQ(listen(socket.get(), 1), 0);
    getsockname(socket.get(), address->ai_addr, &address->ai_addrlen);
    port = ntohs(reinterpret_cast<sockaddr_in*>(address->ai_addr)->sin_port);  // where IPv6 has it too
    freeaddrinfo(address);
  }

  Descriptor socket;
  std::uint16_t port = 0;
};

// Another process that listens on a port of its own.
class Occupant {
 public:
  explicit Occupant(const char* where = "127.0.0.1", sighandler_t when_asked_to_end = SIG_DFL) {
    const Listener listener(where);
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

struct PortCheck : ::testing::Test {
  PortCheck() { testing::enter_private_network(); }  // in the shared one, others listen on the same ports
};

TEST_F(PortCheck, names_other_programs_on_the_required_ports_until_they_go) {
  Occupant occupant, bystander;
  const Listener own;
  std::atomic<int> changes = 0;
  PortWatch watch([ports = Ports{occupant.conflict.port, own.port}] { return ports; }, [&] { ++changes; },
                  10ms);
  ASSERT_TRUE(wait_until([&] { return changes == 1; }));
  EXPECT_EQ(watch.conflicts(), PortConflicts{occupant.conflict});

  watch.set_paused(true);
  occupant.end_with(SIGKILL);
  watch.set_paused(false);
  EXPECT_TRUE(wait_until([&] { return changes == 2 && watch.conflicts().empty(); }));
}

TEST_F(PortCheck, names_only_who_takes_calls_to_this_machine) {
  std::deque<Occupant> occupants;
  PortConflicts in_the_way;
  Ports ports;
  for (const char* address : {"127.0.0.1", "0.0.0.0", "::1", "::", "::ffff:127.0.0.1"})
    in_the_way.insert(occupants.emplace_back(address).conflict);
  for (const char* address : {"192.168.1.5", "127.0.0.2", "2001:db8::5", "::ffff:192.168.1.5"})
    occupants.emplace_back(address);
  for (const Occupant& occupant : occupants) ports.insert(occupant.conflict.port);

  std::atomic<bool> changed = false;
  const PortWatch watch([&] { return ports; }, [&] { changed = true; });
  ASSERT_TRUE(wait_until([&] { return changed.load(); }));
  EXPECT_EQ(watch.conflicts(), in_the_way);
}

TEST_F(PortCheck, names_other_users_whose_programs_it_may_not_see) {
  const Occupant roots("::1");
  if (geteuid() != 0 || seteuid(1234) != 0) GTEST_SKIP() << "only root can play several users";
  std::atomic<bool> changed = false;
  const PortWatch watch([&] { return Ports{roots.conflict.port}; }, [&] { changed = true; });
  EXPECT_TRUE(wait_until([&] { return changed.load(); }));
  EXPECT_EQ(watch.conflicts(), (PortConflicts{{roots.conflict.port, 0, "root"}}));
  EXPECT_EQ(seteuid(0), 0);
}

TEST_F(PortCheck, stops_only_who_is_listed_and_still_holds_the_port) {
  const auto stops_politely = [] {
    Occupant willing, stubborn("127.0.0.1", SIG_IGN), heir_of_number, heir_of_port;
    Occupant still_saving("127.0.0.1", [](int) { close(3); });
    force_stop({willing.conflict,
                stubborn.conflict,
                still_saving.conflict,
                {heir_of_port.conflict.port, heir_of_number.conflict.pid, "test-desktop"}});
    EXPECT_EQ(stubborn.end_with(SIGVTALRM), SIGKILL);
    EXPECT_EQ(heir_of_number.end_with(SIGVTALRM), SIGVTALRM);
    EXPECT_EQ(heir_of_port.end_with(SIGVTALRM), SIGVTALRM);
    return willing.end_with(SIGVTALRM) == SIGTERM && still_saving.end_with(SIGVTALRM) == SIGVTALRM;
  };
  EXPECT_TRUE(wait_until(stops_politely));  // again where a busy machine lets nobody react
}

}  // namespace
}  // namespace vezuz_izev
