#include "desktop/listening_sockets.hpp"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <array>
#include <filesystem>

#include "foundation/descriptor.hpp"

namespace vezuz_izev {
namespace {

bool add_listeners(int kernel, std::uint8_t family, std::set<ListeningSocket>& sockets) {
  const struct {
    nlmsghdr head;
    inet_diag_req_v2 wanted;
  } question{{.nlmsg_len = sizeof question,
              .nlmsg_type = SOCK_DIAG_BY_FAMILY,
              .nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP},
             {.sdiag_family = family, .sdiag_protocol = IPPROTO_TCP, .idiag_states = 1U << TCP_LISTEN}};
  if (::send(kernel, &question, sizeof question, 0) < 0) return false;

  alignas(nlmsghdr) std::array<char, 32768> answer;
  while (true) {
    auto left = ::recv(kernel, answer.data(), answer.size(), 0);
    if (left < 0 && errno == EINTR) continue;
    if (left <= 0) return false;
    for (auto* part = reinterpret_cast<nlmsghdr*>(answer.data()); NLMSG_OK(part, left);
         part = NLMSG_NEXT(part, left)) {
      if (part->nlmsg_type == NLMSG_ERROR) return false;
      if (part->nlmsg_type == NLMSG_DONE) return *static_cast<const int*>(NLMSG_DATA(part)) == 0;
      const auto* socket = static_cast<const inet_diag_msg*>(NLMSG_DATA(part));
      sockets.insert({ntohs(socket->id.idiag_sport), family == AF_INET, socket->idiag_inode});
    }
  }
}

}  // namespace

std::optional<std::set<ListeningSocket>> listening_sockets() {
  const Descriptor kernel(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  std::set<ListeningSocket> sockets;
  if (kernel.get() < 0 || !add_listeners(kernel.get(), AF_INET, sockets)) return std::nullopt;
  add_listeners(kernel.get(), AF_INET6, sockets);  // a machine may be without it
  return sockets;
}

std::set<std::uint64_t> own_socket_inodes() {
  std::set<std::uint64_t> inodes;
  std::error_code ignored;
  for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd", ignored))
    if (struct stat status{}; ::stat(descriptor.path().c_str(), &status) == 0 && S_ISSOCK(status.st_mode))
      inodes.insert(status.st_ino);
  return inodes;
}

}  // namespace vezuz_izev
