#include "tests/support/private_network.hpp"

#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <fstream>

#include "tests/support/waiting.hpp"

namespace vezuz_izev::testing {
namespace {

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

bool leave_the_shared_network() {
  const uid_t user = ::getuid();
  const gid_t group = ::getgid();
  const int new_user = user == 0 ? 0 : CLONE_NEWUSER;
  const auto leave = [&] { return ::unshare(CLONE_NEWNS | CLONE_NEWNET | new_user) == 0; };
  // With a second thread only root may; and the program's thread that returns free memory ends after seconds.
  if (!leave() && !(errno == EINVAL && wait_until(leave))) return false;
  if (user != 0 && !map_this_user_to_root(user, group)) return false;
  return ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 && bring_up_loopback();
}

}  // namespace

bool enter_private_network() {
  static const bool is_there = std::getenv("IN_PRIVATE_NETWORK") || leave_the_shared_network();
  return is_there;
}

}  // namespace vezuz_izev::testing
