#include "desktop/listening_sockets.hpp"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <array>
#include <cstdlib>
#include <cstring>

#include "foundation/descriptor.hpp"

namespace vezuz_izev {
namespace {

using Listeners = std::map<std::uint64_t, std::uint16_t>;

// Browsers go to ::1 first when a page calls localhost.
bool takes_local_calls(std::uint8_t family, const inet_diag_sockid& socket) {
  in6_addr address;
  std::memcpy(&address, socket.idiag_src, sizeof address);
  if (family == AF_INET6 && !IN6_IS_ADDR_V4MAPPED(&address))
    return IN6_IS_ADDR_UNSPECIFIED(&address) || IN6_IS_ADDR_LOOPBACK(&address);
  const std::uint32_t ipv4 = ntohl(socket.idiag_src[family == AF_INET6 ? 3 : 0]);
  return ipv4 == INADDR_ANY || ipv4 == INADDR_LOOPBACK;
}

void add_listeners(int kernel, std::uint8_t family, Listeners& listeners) {
  const struct {
    nlmsghdr head;
    inet_diag_req_v2 wanted;
  } question{{.nlmsg_len = sizeof question,
              .nlmsg_type = SOCK_DIAG_BY_FAMILY,
              .nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP},
             {.sdiag_family = family, .sdiag_protocol = IPPROTO_TCP, .idiag_states = 1U << TCP_LISTEN}};
  if (::send(kernel, &question, sizeof question, 0) < 0) return;

  alignas(nlmsghdr) std::array<char, 32768> answer;
  while (true) {
    auto left = ::recv(kernel, answer.data(), answer.size(), 0);
    if (left < 0 && errno == EINTR) continue;
    if (left <= 0) return;
    for (auto* part = reinterpret_cast<nlmsghdr*>(answer.data()); NLMSG_OK(part, left);
         part = NLMSG_NEXT(part, left)) {
      if (part->nlmsg_type == NLMSG_ERROR || part->nlmsg_type == NLMSG_DONE) return;
      const auto* socket = static_cast<const inet_diag_msg*>(NLMSG_DATA(part));
      if (takes_local_calls(family, socket->id))
        listeners.emplace(socket->idiag_inode, ntohs(socket->id.idiag_sport));
    }
  }
}

}  // namespace

Listeners local_listeners() {
  const Descriptor kernel(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  Listeners listeners;
  for (const std::uint8_t family : {AF_INET, AF_INET6}) add_listeners(kernel.get(), family, listeners);
  return listeners;
}

std::set<std::uint64_t> sockets_of(const std::filesystem::path& process) {
  constexpr std::string_view SOCKET = "socket:[";
  std::set<std::uint64_t> inodes;
  std::error_code ended;
  using Files = std::filesystem::directory_iterator;
  for (Files file(process / "fd", ended); file != Files(); file.increment(ended)) {
    // The file itself may lie on a disk that does not answer.
    std::error_code closed;
    const std::string name = std::filesystem::read_symlink(file->path(), closed);
    if (name.starts_with(SOCKET)) inodes.insert(std::strtoull(name.c_str() + SOCKET.size(), nullptr, 10));
  }
  return inodes;
}

}  // namespace vezuz_izev
