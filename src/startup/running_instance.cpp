#include "startup/running_instance.hpp"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <string_view>
#include <tuple>

#include "foundation/descriptor.hpp"
#include "net/kernel_sockets.hpp"

namespace vezuz_izev {
namespace {

constexpr timeval TIME_LIMIT = {.tv_sec = 0, .tv_usec = 350'000};  // for connecting, and again for sending
constexpr timeval TIME_TO_HEAR = {.tv_sec = 1, .tv_usec = 0};

bool connect_to_loopback(int socket, std::uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  int outcome;
  do {
    outcome = ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
  } while (outcome != 0 && errno == EINTR);
  return outcome == 0;
}

bool send_all(int socket, std::string_view message) {
  while (!message.empty()) {
    const auto sent = ::send(socket, message.data(), message.size(), MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent <= 0) return false;
    message.remove_prefix(static_cast<std::size_t>(sent));
  }
  return true;
}

}  // namespace

RunningInstance show_running_instance(std::uint16_t port) {
  if (user_who_listens_on(port).value_or(geteuid()) != geteuid()) return RunningInstance::another_users;

  const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // The send time limit holds for the connection too.
  if (::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &TIME_LIMIT, sizeof TIME_LIMIT) != 0 ||
      !connect_to_loopback(socket.get(), port) || !send_all(socket.get(), "show-window"))
    return RunningInstance::none;
  // The agent hangs up when it has read that. Until then it must be able to see who calls.
  char nothing = 0;
  ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &TIME_TO_HEAR, sizeof TIME_TO_HEAR);
  std::ignore = ::recv(socket.get(), &nothing, sizeof nothing, 0);
  return RunningInstance::shows_its_window;
}

}  // namespace vezuz_izev
