#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>

#include "foundation/descriptor.hpp"

// TCP sockets as the kernel knows them, by their inodes, and whose they are.
namespace vezuz_izev {

struct LocalListener {
  std::uint16_t port;
  uid_t user;
};

// Those that take calls to 127.0.0.1 or localhost. Empty where the kernel does not tell.
std::map<std::uint64_t, LocalListener> local_listeners();

// Whose program takes the calls to that port of 127.0.0.1, or else of ::1. None where nobody listens, or the
// kernel does not tell.
std::optional<uid_t> user_who_listens_on(std::uint16_t port);

// The sockets of a process, by its folder in /proc. Those of other users' processes are not to be had.
std::set<std::uint64_t> sockets_of(const std::filesystem::path& process);

// Accepts as `accept4` does. All users of a machine share its loopback addresses; there, only one's own
// programs and root's are let in, and an agent of root's lets everybody in. Who closes before being accepted
// is nobody's any more, and who cannot be told stays outside.
Descriptor accept_caller(int listener, int flags);

// Whether a process of this machine was at the other end, and none has it open any more.
bool caller_has_left(int connection);

}  // namespace vezuz_izev
