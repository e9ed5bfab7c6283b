#include "net/kernel_sockets.hpp"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/fsuid.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include <boost/asio/ip/tcp.hpp>
#include <thread>

#include "net/connection.hpp"

namespace vezuz_izev {
namespace {

using asio::ip::tcp;

constexpr uid_t ROOT = 0, PERSON = 1234, NEIGHBOUR = 4321;

struct Call {
  const char* listener;
  const char* address;
  uid_t caller;
  bool leaves_at_once = false;
};

// Whether an agent of PERSON's takes the call.
bool is_taken(const Call& call) {
  auto bound = BoundSocket::open(call.listener, 0).value();
  const tcp::endpoint there(asio::ip::make_address(call.address), bound.port());
  const Descriptor listener = bound.release();

  setfsuid(call.caller);  // to the kernel, the socket is that user's
  Descriptor client(socket(there.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC, 0));
  setfsuid(ROOT);
  EXPECT_EQ(connect(client.get(), there.data(), there.size()), 0) << call.address;
  send(client.get(), "sign", 4, 0);
  if (call.leaves_at_once) client.close();

  EXPECT_EQ(seteuid(PERSON), 0);
  const Descriptor accepted = accept_caller(listener.get(), 0);
  EXPECT_EQ(seteuid(ROOT), 0);
  return accepted.get() >= 0;
}

void check_callers() {
  for (const auto& [listener, address] :
       {std::pair("127.0.0.1", "127.0.0.1"), {"127.0.0.1", "::ffff:127.0.0.1"}, {"::1", "::1"}}) {
    EXPECT_TRUE(is_taken({listener, address, PERSON})) << address;
    EXPECT_TRUE(is_taken({listener, address, ROOT})) << address;
    EXPECT_FALSE(is_taken({listener, address, NEIGHBOUR})) << address;
    EXPECT_FALSE(is_taken({listener, address, NEIGHBOUR, true})) << address;
  }
}

// As in a sandbox. It holds for the calling thread alone.
void forbid_netlink() {
  sock_filter rules[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                         BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
                         BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[0])),
                         BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
                         BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
                         BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
  const sock_fprog filter{.len = std::size(rules), .filter = rules};
  ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
  ASSERT_LT(socket(AF_NETLINK, SOCK_DGRAM, 0), 0);
}

TEST(Callers, are_the_persons_programs_and_roots_but_no_other_users) {
  if (geteuid() != ROOT) GTEST_SKIP() << "only root can play several users";
  check_callers();
  std::jthread([] {
    forbid_netlink();
    check_callers();
  });
}

TEST(Callers, are_missed_when_they_have_left) {
  auto bound = BoundSocket::open("127.0.0.1", 0).value();
  const tcp::endpoint there(asio::ip::address_v4::loopback(), bound.port());
  const Descriptor listener = bound.release();
  Descriptor client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  ASSERT_EQ(connect(client.get(), there.data(), there.size()), 0);
  const Descriptor accepted = accept_caller(listener.get(), 0);
  shutdown(client.get(), SHUT_WR);
  EXPECT_FALSE(caller_has_left(accepted.get()));
  client.close();
  EXPECT_TRUE(caller_has_left(accepted.get()));
}

}  // namespace
}  // namespace vezuz_izev
