#include "startup/running_instance.hpp"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/socket.h>

#include <thread>

#include "desktop/desktop.hpp"
#include "net/connection.hpp"
#include "tests/support/private_network.hpp"

namespace vezuz_izev {
namespace {

using enum RunningInstance;

// Only the real root can be this user, not who plays root in a private network. `setfsuid` tells who one was.
constexpr int NEIGHBOUR = 4321;

TEST(RunningInstance, is_asked_to_show_its_window) {
  auto socket = BoundSocket::open("127.0.0.1", 0);
  ASSERT_TRUE(socket);
  EXPECT_EQ(show_running_instance(socket->port()), shows_its_window);  // nobody has read the words yet

  const Descriptor listener = socket->release();
  const Descriptor connection(accept(listener.get(), nullptr, nullptr));
  char words[32];
  EXPECT_EQ(std::string(words, recv(connection.get(), words, sizeof words, MSG_WAITALL)), "show-window");
}

// The agent may take seconds to end after its window.
TEST(RunningInstance, is_asked_only_while_it_has_a_window) {
  if (!testing::enter_private_network()) GTEST_SKIP() << "no private network here";
  std::jthread window(signer_instance_activation, listen_for_further_starts(),
                      std::make_shared<UiCommandQueue>());
  EXPECT_LT(listen_for_further_starts().get(), 0) << "two agents would share the ports between them";
  EXPECT_EQ(show_running_instance(), shows_its_window);
  window = {};
  EXPECT_EQ(show_running_instance(), none);
}

TEST(RunningInstance, may_not_be_there) {
  const std::uint16_t port = BoundSocket::open("127.0.0.1", 0)->port();
  EXPECT_EQ(show_running_instance(port), none);
}

// Else the second person at a machine would start nothing, and raise a window that only the first one sees.
TEST(RunningInstance, may_be_another_users) {
  setfsuid(NEIGHBOUR);  // to the kernel, the socket is that user's
  const auto socket = BoundSocket::open("127.0.0.1", 0);
  if (setfsuid(0) != NEIGHBOUR) GTEST_SKIP() << "only root can play several users";
  ASSERT_TRUE(socket);
  EXPECT_EQ(show_running_instance(socket->port()), another_users);
}

TEST(RunningInstance, is_not_hidden_by_another_user_on_its_port_of_ipv6) {
  const auto socket = BoundSocket::open("127.0.0.1", 0);
  ASSERT_TRUE(socket);
  setfsuid(NEIGHBOUR);
  const auto other = BoundSocket::open("::1", socket->port());
  if (setfsuid(0) != NEIGHBOUR) GTEST_SKIP() << "only root can play several users";
  if (!other) GTEST_SKIP() << "no IPv6 here";
  EXPECT_EQ(show_running_instance(socket->port()), shows_its_window);
}

}  // namespace
}  // namespace vezuz_izev
