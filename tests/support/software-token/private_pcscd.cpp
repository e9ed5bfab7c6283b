#include "tests/support/software-token/private_pcscd.hpp"

#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <stdexcept>
#include <thread>
#include <utility>

#include "tests/support/private_network.hpp"
#include "viri-token/pcsc.hpp"

namespace vezuz_izev::testing {
namespace {

// The daemon keeps its socket in a folder that only root could make in the machine's own /run.
bool enter_private_place() {
  return enter_private_network() && ::mount("run", "/run", "tmpfs", 0, nullptr) == 0;
}

}  // namespace

bool PrivatePcscd::is_possible() {
  static const bool is_there = enter_private_place();
  return is_there;
}

void PrivatePcscd::start() {
  if (!is_possible()) throw std::runtime_error("cannot make a private place for the PC/SC daemon");
  if (process_ > 0) return;
  process_ = ::fork();
  if (process_ == 0) {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    // Ordinary users do not search its folder.
    ::execl("/usr/sbin/pcscd", "pcscd", "--foreground", "--critical", nullptr);
    ::_exit(127);
  }
  for (int i = 0; i < 200; ++i) {
    if (establish_pcsc_context()) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  throw std::runtime_error("the PC/SC daemon did not come up");
}

void PrivatePcscd::stop() {
  end(SIGTERM);
}
void PrivatePcscd::crash() {
  end(SIGKILL);
}

void PrivatePcscd::end(int signal) {
  const pid_t process = std::exchange(process_, -1);
  if (process <= 0) return;
  ::kill(process, signal);
  ::waitpid(process, nullptr, 0);
}

}  // namespace vezuz_izev::testing
