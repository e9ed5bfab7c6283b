#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <sys/ioctl.h>

#include "tests/support/paired_machines.hpp"
#include "tests/support/private_network.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;

void run(const std::string& line) {
  EXPECT_EQ(std::system(line.c_str()), 0) << line;
}

void connect(std::string_view interface, std::string_view address) {
  run(fmt::format("ip address add {1}/24 dev {0} && ip link set {0} up", interface, address));
}

void add_cable(std::string_view interface, std::string_view address) {
  run(fmt::format("ip link add {0} type veth peer name {0}-end", interface));
  connect(interface, address);
}

void plug_in(std::string_view interface) {
  run(fmt::format("ip link set {}-end up", interface));
}

Descriptor open_vpn(std::string_view interface, std::string_view address) {
  Descriptor tunnel(open("/dev/net/tun", O_RDWR | O_CLOEXEC));
  ifreq request{};
  interface.copy(request.ifr_name, IFNAMSIZ - 1);
  request.ifr_flags = IFF_TUN;
  EXPECT_EQ(ioctl(tunnel.get(), TUNSETIFF, &request), 0);
  connect(interface, address);
  return tunnel;
}

bool is_found_at(const std::optional<std::string>& address) {
  return soon([&] { return address_for_others() == address; });  // the kernel notices a link after a moment
}

TEST(OwnAddress, is_the_one_that_others_most_probably_reach) {
  if (access("/dev/net/tun", R_OK | W_OK) != 0) GTEST_SKIP() << "this user may not open a VPN";
  if (!enter_private_network()) GTEST_SKIP() << "no private network here";
  add_cable("containers", "172.17.0.1");
  EXPECT_TRUE(is_found_at(std::nullopt)) << "no container runs";
  const Descriptor vpn = open_vpn("vpn", "10.8.0.2");
  EXPECT_TRUE(is_found_at("10.8.0.2"));
  plug_in("containers");
  EXPECT_TRUE(is_found_at("172.17.0.1"));

  add_cable("wifi", "192.168.1.20");
  plug_in("wifi");
  run("ip route add default via 192.168.1.1 metric 600");
  EXPECT_TRUE(is_found_at("192.168.1.20"));
  add_cable("cable", "192.168.7.20");
  plug_in("cable");
  run("ip route add default via 192.168.7.1 metric 100");
  run("ip route add default dev vpn metric 50");
  EXPECT_TRUE(is_found_at("192.168.7.20"));
}

}  // namespace
}  // namespace vezuz_izev
