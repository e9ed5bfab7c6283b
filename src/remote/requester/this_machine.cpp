#include <arpa/inet.h>
#include <fmt/format.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/utsname.h>

#include <fstream>
#include <limits>
#include <sstream>

#include "foundation/text.hpp"
#include "remote/remote.hpp"
#include "remote/wire/share_request.hpp"

namespace vezuz_izev {
namespace {

// By which the kernel chooses among several ways out: the least. An interface without one gets the largest.
std::uint32_t metric_of_way_out(std::string_view interface) {
  std::uint32_t least = std::numeric_limits<std::uint32_t>::max();
  std::ifstream routes("/proc/net/route");
  for (std::string line; std::getline(routes, line);) {
    std::istringstream fields(line);
    std::string name, destination, gateway, flags, references, uses, mask;
    std::uint32_t metric = 0;
    fields >> name >> destination >> gateway >> flags >> references >> uses >> metric >> mask;
    if (name == interface && destination == "00000000" && mask == destination)
      least = std::min(least, metric);
  }
  return least;
}

bool is_connected(const ifaddrs& entry) {
  return (entry.ifa_flags & IFF_UP) && (entry.ifa_flags & IFF_RUNNING);
}

}  // namespace

std::string machine_display_name() {
  utsname system{};
  uname(&system);
  const std::string whole = valid_utf8(system.nodename);
  const std::string_view name = trim(whole);
  return fmt::format("{} · {}", name.empty() ? "Máy tính không rõ tên" : name, "Linux");
}

std::optional<std::string> address_for_others() {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return std::nullopt;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);

  std::multimap<std::pair<bool, std::uint32_t>, in_addr> found;
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || !is_connected(*entry)) continue;
    const in_addr& address = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr;
    const bool is_vpn = entry->ifa_flags & IFF_POINTOPOINT;
    if (remote::is_private_address(ntohl(address.s_addr)))
      found.emplace(std::pair(is_vpn, metric_of_way_out(entry->ifa_name)), address);
  }
  if (found.empty()) return std::nullopt;
  std::array<char, INET_ADDRSTRLEN> text{};
  return inet_ntop(AF_INET, &found.begin()->second, text.data(), text.size());
}

}  // namespace vezuz_izev
