#pragma once

#include <cstdint>
#include <optional>
#include <set>

// Where TCP sockets listen on this machine, asked of the kernel. That costs next to nothing, but names no
// process.
namespace vezuz_izev {

struct ListeningSocket {
  std::uint16_t port;
  bool is_ipv4;
  std::uint64_t inode;

  auto operator<=>(const ListeningSocket&) const = default;
};

std::optional<std::set<ListeningSocket>> listening_sockets();  // nothing where the kernel does not tell

std::set<std::uint64_t> own_socket_inodes();

}  // namespace vezuz_izev
