#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <thread>

#include "desktop/activation.hpp"
#include "desktop/desktop.hpp"
#include "net/kernel_sockets.hpp"

namespace vezuz_izev {
namespace {

constexpr std::uint16_t ACTIVATION_PORT = 20004;
constexpr std::string_view SHOW_WINDOW = "show-window";
constexpr timeval READ_TIME_LIMIT{.tv_sec = 0, .tv_usec = 250'000};
constexpr auto PAUSE_AFTER_ERROR = std::chrono::milliseconds(150);

// The whole message comes with the first read or not at all.
bool asks_for_the_window(int connection) {
  setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &READ_TIME_LIMIT, sizeof READ_TIME_LIMIT);
  char message[32];
  const ssize_t size = recv(connection, message, sizeof message, 0);
  return size > 0 && std::string_view(message, static_cast<std::size_t>(size)) == SHOW_WINDOW;
}

}  // namespace

void serve_activation(int listener, UiCommandQueue& commands) {
  while (true) {
    const Descriptor connection = accept_caller(listener, 0);
    if (connection.get() >= 0) {
      if (asks_for_the_window(connection.get()) && commands.send(ShowWindow{})) commands.wake();
    } else if (errno == EINVAL || errno == EBADF) {
      return;  // the listener was shut down
    } else if (errno != EINTR) {
      std::this_thread::sleep_for(
          PAUSE_AFTER_ERROR);  // an aborted connection, or no descriptor left: that passes
    }
  }
}

Descriptor listen_for_further_starts() {
  Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  constexpr int YES = 1;
  setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &YES, sizeof YES);
  const sockaddr_in address{
      .sin_family = AF_INET, .sin_port = htons(ACTIVATION_PORT), .sin_addr = {htonl(INADDR_LOOPBACK)}};
  if (bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      listen(listener.get(), SOMAXCONN) != 0)
    return {};
  return listener;
}

void signer_instance_activation(const std::stop_token& window_ended, const Descriptor& listener,
                                const std::shared_ptr<UiCommandQueue>& commands) {
  const std::stop_callback shut_down(window_ended, [&] { shutdown(listener.get(), SHUT_RDWR); });
  serve_activation(listener.get(), *commands);
}

}  // namespace vezuz_izev
