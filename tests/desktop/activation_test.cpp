#include "desktop/activation.hpp"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

namespace vezuz_izev {
namespace {

TEST(Activation, heeds_one_exact_message_and_survives_all_others) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(listener, 16), 0);
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);

  UiCommandQueue commands;
  std::jthread server([&] { serve_activation(listener, commands); });
  for (const std::string_view message :
       {"", "show-window\n", "SHOW-WINDOW", "show", "show-window", "show-window"}) {
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(connect(client, reinterpret_cast<sockaddr*>(&address), size), 0);
    if (!message.empty()) send(client, message.data(), message.size(), 0);
    shutdown(client, SHUT_WR);
    char nothing;
    EXPECT_EQ(recv(client, &nothing, 1, 0), 0) << "something was sent back";
    close(client);
  }
  shutdown(listener, SHUT_RDWR);
  server.join();
  close(listener);
  EXPECT_EQ(commands.take_all().size(), 2);
}

}  // namespace
}  // namespace vezuz_izev
