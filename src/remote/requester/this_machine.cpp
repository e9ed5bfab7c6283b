#include <arpa/inet.h>
#include <fmt/format.h>
#include <ifaddrs.h>
#include <sys/utsname.h>

#include "foundation/text.hpp"
#include "remote/remote.hpp"
#include "remote/wire/share_request.hpp"

namespace vezuz_izev {

std::string machine_display_name() {
  utsname system{};
  uname(&system);
  const std::string whole = valid_utf8(system.nodename);
  const std::string_view name = trim(whole);
  return fmt::format("{} · {}", name.empty() ? "Máy tính không rõ tên" : name, "Linux");
}

std::optional<std::string> first_private_address() {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return std::nullopt;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);

  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET) continue;
    const in_addr& address = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr;
    std::array<char, INET_ADDRSTRLEN> text{};
    if (remote::is_private_address(ntohl(address.s_addr)))
      return inet_ntop(AF_INET, &address, text.data(), text.size());
  }
  return std::nullopt;
}

}  // namespace vezuz_izev
