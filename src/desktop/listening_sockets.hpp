#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>

// TCP sockets as the kernel knows them, by their inodes.
namespace vezuz_izev {

// Those that take calls to 127.0.0.1 or localhost, with their ports. Empty where the kernel does not tell.
std::map<std::uint64_t, std::uint16_t> local_listeners();

// The sockets of a process, by its folder in /proc. Those of other users' processes are not to be had.
std::set<std::uint64_t> sockets_of(const std::filesystem::path& process);

}  // namespace vezuz_izev
