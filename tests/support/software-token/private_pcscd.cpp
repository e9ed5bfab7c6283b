#include "tests/support/software-token/private_pcscd.hpp"

#include <fcntl.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>
#include <utility>

#include "viri-token/pcsc.hpp"

namespace vezuz_izev::testing {
namespace {

constexpr const char* SOCKET_FOLDER = "/run/pcscd";

bool map_this_user_to_root(uid_t user, gid_t group) {
  std::ofstream("/proc/self/setgroups") << "deny";
  std::ofstream users("/proc/self/uid_map");
  std::ofstream groups("/proc/self/gid_map");
  users << "0 " << user << " 1" << std::flush;
  groups << "0 " << group << " 1" << std::flush;
  return users.good() && groups.good();
}

bool bring_up_loopback() {
  const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  ifreq request{};
  request.ifr_name[0] = 'l';
  request.ifr_name[1] = 'o';
  request.ifr_flags = IFF_UP;
  const bool is_up = ::ioctl(socket, SIOCSIFFLAGS, &request) == 0;
  ::close(socket);
  return is_up;
}

bool enter_private_place() {
  const uid_t user = ::getuid();
  const gid_t group = ::getgid();
  const int new_user = user == 0 ? 0 : CLONE_NEWUSER;
  if (::unshare(CLONE_NEWNS | CLONE_NEWNET | new_user) != 0) return false;
  if (user != 0 && !map_this_user_to_root(user, group)) return false;
  if (::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) return false;
  std::error_code exists;
  std::filesystem::create_directory(SOCKET_FOLDER, exists);
  return ::mount("pcscd", SOCKET_FOLDER, "tmpfs", 0, nullptr) == 0 && bring_up_loopback();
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
    ::execlp("pcscd", "pcscd", "--foreground", "--critical", nullptr);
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
