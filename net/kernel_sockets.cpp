#include "net/kernel_sockets.hpp"

#include <fmt/format.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>

namespace vezuz_izev {
namespace {

Descriptor open_kernel_tables() {
  return Descriptor(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
}

// Hands on what the kernel knows of one socket, or with NLM_F_DUMP of all that are like the one asked for.
template <class Take>
void ask_kernel(const Descriptor& kernel, const inet_diag_req_v2& wanted, std::uint16_t flags, Take take) {
  const struct {
    nlmsghdr head;
    inet_diag_req_v2 wanted;
  } question{{.nlmsg_len = sizeof question,
              .nlmsg_type = SOCK_DIAG_BY_FAMILY,
              .nlmsg_flags = static_cast<std::uint16_t>(NLM_F_REQUEST | flags)},
             wanted};
  if (::send(kernel.get(), &question, sizeof question, 0) < 0) return;

  alignas(nlmsghdr) std::array<char, 32768> answer;
  while (true) {
    auto left = ::recv(kernel.get(), answer.data(), answer.size(), 0);
    if (left < 0 && errno == EINTR) continue;
    if (left <= 0) return;
    for (auto* part = reinterpret_cast<nlmsghdr*>(answer.data()); NLMSG_OK(part, left);
         part = NLMSG_NEXT(part, left)) {
      if (part->nlmsg_type == NLMSG_ERROR || part->nlmsg_type == NLMSG_DONE) return;
      take(*static_cast<const inet_diag_msg*>(NLMSG_DATA(part)));
      if ((flags & NLM_F_DUMP) == 0) return;
    }
  }
}

// Browsers go to ::1 first when a page calls localhost.
bool takes_local_calls(const inet_diag_msg& socket) {
  in6_addr address;
  std::memcpy(&address, socket.id.idiag_src, sizeof address);
  if (socket.idiag_family == AF_INET6 && !IN6_IS_ADDR_V4MAPPED(&address))
    return IN6_IS_ADDR_UNSPECIFIED(&address) || IN6_IS_ADDR_LOOPBACK(&address);
  const std::uint32_t ipv4 = ntohl(socket.id.idiag_src[socket.idiag_family == AF_INET6 ? 3 : 0]);
  return ipv4 == INADDR_ANY || ipv4 == INADDR_LOOPBACK;
}

template <class Take>
void for_each_local_listener(Take take) {
  const Descriptor kernel = open_kernel_tables();
  for (const std::uint8_t family : {AF_INET, AF_INET6}) {
    const inet_diag_req_v2 wanted{
        .sdiag_family = family, .sdiag_protocol = IPPROTO_TCP, .idiag_states = 1U << TCP_LISTEN};
    ask_kernel(kernel, wanted, NLM_F_DUMP, [&](const inet_diag_msg& socket) {
      if (takes_local_calls(socket)) take(socket, ntohs(socket.id.idiag_sport));
    });
  }
}

}  // namespace

std::map<std::uint64_t, LocalListener> local_listeners() {
  std::map<std::uint64_t, LocalListener> listeners;
  for_each_local_listener([&](const inet_diag_msg& socket, std::uint16_t port) {
    listeners.emplace(socket.idiag_inode, LocalListener{port, socket.idiag_uid});
  });
  return listeners;
}

std::optional<uid_t> user_who_listens_on(std::uint16_t port) {
  std::optional<uid_t> user;
  for_each_local_listener([&](const inet_diag_msg& socket, std::uint16_t on) {
    if (on == port && !user) user = socket.idiag_uid;  // IPv4 comes first
  });
  return user;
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

// ---- Who calls

namespace {

// One end of a connection, in the order of the network. IPv4 stands in its IPv6 form.
struct End {
  in6_addr address;
  in_port_t port;

  bool is_within_this_machine() const {
    return IN6_IS_ADDR_LOOPBACK(&address) || (IN6_IS_ADDR_V4MAPPED(&address) && address.s6_addr[12] == 127);
  }
};

// None when the connection was reset.
std::optional<End> read_end(int connection, int (*name)(int, sockaddr*, socklen_t*)) {
  sockaddr_in6 ipv6{};
  sockaddr_in ipv4{};
  socklen_t size = sizeof ipv6;
  if (name(connection, reinterpret_cast<sockaddr*>(&ipv6), &size) != 0) return std::nullopt;
  if (ipv6.sin6_family == AF_INET6) return End{ipv6.sin6_addr, ipv6.sin6_port};
  std::memcpy(&ipv4, &ipv6, sizeof ipv4);
  End end{.address = {}, .port = ipv4.sin_port};
  end.address.s6_addr32[2] = htonl(0xFFFF);
  end.address.s6_addr32[3] = ipv4.sin_addr.s_addr;
  return end;
}

struct Holder {
  uid_t user;
  std::uint64_t inode;  // 0 when no process has the socket any more, whoever is named then
};

std::optional<Holder> ask_for_holder(const End& from, const End& to) {
  // Kept open: when no descriptor is left, a caller must still be told from others.
  thread_local const Descriptor kernel = open_kernel_tables();
  inet_diag_req_v2 wanted{.sdiag_family = AF_INET6,
                          .sdiag_protocol = IPPROTO_TCP,
                          .idiag_states = ~0U,
                          .id = {.idiag_sport = from.port,
                                 .idiag_dport = to.port,
                                 .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}}};
  std::memcpy(wanted.id.idiag_src, &from.address, sizeof from.address);
  std::memcpy(wanted.id.idiag_dst, &to.address, sizeof to.address);
  std::optional<Holder> holder;
  ask_kernel(kernel, wanted, 0, [&](const inet_diag_msg& socket) {
    // In place of a connection that is gone, the kernel names a listener on its port.
    if (socket.id.idiag_sport == from.port && socket.id.idiag_dport == to.port)
      holder = Holder{socket.idiag_uid, socket.idiag_inode};
  });
  return holder;
}

std::string name_in_table(const End& end, int first_word) {
  std::string name;
  for (int word = first_word; word < 4; ++word) name += fmt::format("{:08X}", end.address.s6_addr32[word]);
  return name + fmt::format(":{:04X} ", ntohs(end.port));
}

// Slower with each open connection: for kernels without the module that answers the question above, and where
// a sandbox forbids to ask it.
std::optional<Holder> look_for_holder(const End& from, const End& to) {
  for (const auto& [table, first_word] : {std::pair("/proc/net/tcp", 3), std::pair("/proc/net/tcp6", 0)}) {
    const std::string ends = ' ' + name_in_table(from, first_word) + name_in_table(to, first_word);
    std::ifstream lines(table);
    for (std::string line; std::getline(lines, line);) {
      const std::size_t at = line.find(ends);
      Holder holder{};
      if (at != line.npos && std::sscanf(line.c_str() + at + ends.size(), "%*x %*s %*s %*x %u %*u %lu",
                                         &holder.user, &holder.inode) == 2)
        return holder;
    }
  }
  return std::nullopt;
}

// None when no process has the other end any more.
std::optional<uid_t> caller_of(int connection, const End& here) {
  const auto there = read_end(connection, getpeername);
  if (!there) return std::nullopt;
  auto holder = ask_for_holder(*there, here);
  if (!holder) holder = look_for_holder(*there, here);
  if (!holder || holder->inode == 0) return std::nullopt;
  return holder->user;
}

}  // namespace

Descriptor accept_caller(int listener, int flags) {
  const uid_t own = geteuid();
  while (true) {
    Descriptor connection(accept4(listener, nullptr, nullptr, flags | SOCK_CLOEXEC));
    if (connection.get() < 0 || own == 0) return connection;
    const auto here = read_end(connection.get(), getsockname);
    if (here && !here->is_within_this_machine()) return connection;
    const auto caller = here ? caller_of(connection.get(), *here) : std::nullopt;
    if (caller == own || caller == 0U) return connection;
  }
}

bool caller_has_left(int connection) {
  const auto here = read_end(connection, getsockname);
  return here && here->is_within_this_machine() && !caller_of(connection, *here);
}

}  // namespace vezuz_izev
