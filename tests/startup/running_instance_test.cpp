#include "startup/running_instance.hpp"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "net/connection.hpp"

namespace vezuz_izev {
namespace {

TEST(RunningInstance, is_asked_to_show_its_window) {
  auto socket = BoundSocket::open("127.0.0.1", 0);
  ASSERT_TRUE(socket);
  EXPECT_TRUE(show_running_instance(socket->port()));  // nobody has read the words yet

  const Descriptor listener = socket->release();
  const Descriptor connection(accept(listener.get(), nullptr, nullptr));
  char words[32];
  EXPECT_EQ(std::string(words, recv(connection.get(), words, sizeof words, MSG_WAITALL)), "show-window");
}

TEST(RunningInstance, that_is_not_there_costs_no_time) {
  const auto port = BoundSocket::open("127.0.0.1", 0)->port();
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_FALSE(show_running_instance(port));
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(100));
}

}  // namespace
}  // namespace vezuz_izev
