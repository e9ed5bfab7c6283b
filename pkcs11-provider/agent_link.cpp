#include "pkcs11-provider/agent_link.hpp"

#include <fmt/format.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <filesystem>

#include "foundation/descriptor.hpp"
#include "foundation/text.hpp"

// The process is not ours: its signals interrupt us, a SIGPIPE would end it, and its children must not
// inherit the socket.
namespace vezuz_izev::pkcs11_provider {
namespace {

using namespace bridge_protocol;

constexpr auto CONNECT_LIMIT = std::chrono::seconds(2);
constexpr auto WRITE_LIMIT = std::chrono::seconds(2);
constexpr const char* UNKNOWN_APPLICATION = "Ứng dụng không xác định";

// 0, or the number of the error.
int wait_for(const Descriptor& socket, short event, SteadyTime deadline) {
  while (true) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - steady_time());
    if (left.count() <= 0) return ETIMEDOUT;
    pollfd watched{.fd = socket.get(), .events = event};
    const int ready = ::poll(&watched, 1, static_cast<int>(left.count()));
    if (ready > 0) return 0;
    if (ready < 0 && errno != EINTR) return errno;
  }
}

int connect_socket(const Descriptor& socket, std::uint16_t port) {
  const sockaddr_in address{
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
  if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return 0;
  if (errno != EINPROGRESS) return errno;
  int error = wait_for(socket, POLLOUT, steady_time() + CONNECT_LIMIT);
  socklen_t size = sizeof error;
  if (error == 0 && ::getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size) != 0) return errno;
  return error;
}

BackendResult<Descriptor> connect_to_agent(std::uint16_t port) {
  Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (const int error = socket.get() < 0 ? errno : connect_socket(socket, port))
    return device_failure("PKCS#11 desktop agent is unavailable: " + std::generic_category().message(error));
  return socket;
}

bool may_try_again() {
  return errno == EINTR || errno == EAGAIN;
}

BackendResult<> write_request(const Descriptor& socket, std::string_view request) {
  const SteadyTime deadline = steady_time() + WRITE_LIMIT;
  while (!request.empty()) {
    if (const int error = wait_for(socket, POLLOUT, deadline)) return io_failure(error);
    const auto sent = ::send(socket.get(), request.data(), request.size(), MSG_NOSIGNAL);
    if (sent < 0 && !may_try_again()) return io_failure(errno);
    if (sent > 0) request.remove_prefix(static_cast<std::size_t>(sent));
  }
  return {};
}

// The reply ends where the agent closes the connection.
BackendResult<std::string> read_agent_response(const Descriptor& socket, const AgentRoute& route) {
  const SteadyTime deadline = steady_time() + route.read_limit;
  std::string reply;
  while (reply.size() <= route.reply_limit) {
    const int error = wait_for(socket, POLLIN, deadline);
    if (error == ETIMEDOUT) return device_failure("PKCS#11 agent response timed out");
    if (error) return io_failure(error);
    char block[4096];
    const auto size = ::recv(socket.get(), block, sizeof block, 0);
    if (size == 0) return reply;
    if (size < 0 && !may_try_again()) return io_failure(errno);
    if (size > 0) reply.append(block, static_cast<std::size_t>(size));
  }
  return device_failure("PKCS#11 agent response is too large");
}

std::string request_text(const AgentConfig& config, const AgentRoute& route, std::string_view nonce,
                         std::string_view body) {
  const std::uint64_t timestamp = timestamp_of(system_time());
  const std::string mac =
      request_mac(config.key_text.view(), route.method, route.path, timestamp, nonce, as_bytes(body));
  return fmt::format(
      "{} {} HTTP/1.1\r\n"
      "Host: 127.0.0.1:{}\r\n"
      "Authorization: {}{}\r\n"
      "{}: {}\r\n"
      "{}: {}\r\n"
      "Content-Type: application/json\r\n"
      "Content-Length: {}\r\n"
      "Connection: close\r\n"
      "\r\n{}",
      route.method, route.path, config.port, AUTHORIZATION_SCHEME, mac, TIMESTAMP_HEADER, timestamp,
      NONCE_HEADER, nonce, body.size(), body);
}

}  // namespace

BackendResult<AgentResponse> agent_request(const AgentConfig& config, const AgentRoute& route,
                                           std::string_view body) {
  const auto socket = connect_to_agent(config.port);
  if (!socket) return pass_on(socket);

  const std::string nonce = make_request_nonce();
  const auto written = write_request(*socket, request_text(config, route, nonce, body));
  if (!written) return pass_on(written);

  const auto reply = read_agent_response(*socket, route);
  if (!reply) return pass_on(reply);
  return parse_agent_response(*reply, config.key_text.view(), nonce);
}

std::string make_request_nonce() {
  static std::atomic<std::uint64_t> sequence = 1;
  const std::chrono::nanoseconds since_epoch = system_time().time_since_epoch();
  const auto nanoseconds = std::max<std::int64_t>(since_epoch.count(), 0);
  return fmt::format("pkcs11:{}:{}:{}", ::getpid(), nanoseconds, sequence++);
}

ReportedCaller application_identity() {
  ReportedCaller caller{.process_id = static_cast<std::uint32_t>(::getpid()),
                        .application_name = UNKNOWN_APPLICATION};
  std::error_code unreadable;
  const auto path = std::filesystem::read_symlink("/proc/self/exe", unreadable);
  if (unreadable) return caller;
  caller.executable_path = valid_utf8(path.native());
  if (path.has_filename()) caller.application_name = valid_utf8(path.filename().native());
  return caller;
}

std::unexpected<BackendError> io_failure(int error_number) {
  return device_failure("PKCS#11 agent I/O failed: " + std::generic_category().message(error_number));
}

}  // namespace vezuz_izev::pkcs11_provider
