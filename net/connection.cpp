#include "net/connection.hpp"

#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <boost/asio/as_tuple.hpp>

#include "net/byte_stream.hpp"
#include "net/client.hpp"
#include "net/kernel_sockets.hpp"
#include "net/listening_socket.hpp"
#include "net/steps.hpp"
#include "net/tls.hpp"

namespace vezuz_izev {
namespace {

std::unexpected<ServiceError> socket_failure(int error) {
  const char* code = "socket_failed";
  if (error == EADDRINUSE) code = "address_in_use";
  if (error == EADDRNOTAVAIL || error == EOPNOTSUPP || error == ENOSYS || error == EAFNOSUPPORT)
    code = "address_unavailable";
  return failure(code, std::generic_category().message(error));
}

struct SocketAddress {
  sockaddr_storage storage{};
  socklen_t size = 0;

  sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
  std::uint16_t port() const {
    return ntohs(storage.ss_family == AF_INET6 ? reinterpret_cast<const sockaddr_in6&>(storage).sin6_port
                                               : reinterpret_cast<const sockaddr_in&>(storage).sin_port);
  }
};

std::optional<SocketAddress> read_address(const std::string& text, std::uint16_t port) {
  SocketAddress address;
  auto& v4 = reinterpret_cast<sockaddr_in&>(address.storage);
  auto& v6 = reinterpret_cast<sockaddr_in6&>(address.storage);
  if (inet_pton(AF_INET, text.c_str(), &v4.sin_addr) == 1) {
    v4.sin_family = AF_INET;
    v4.sin_port = htons(port);
    address.size = sizeof v4;
  } else if (inet_pton(AF_INET6, text.c_str(), &v6.sin6_addr) == 1) {
    v6.sin6_family = AF_INET6;
    v6.sin6_port = htons(port);
    address.size = sizeof v6;
  } else {
    return std::nullopt;
  }
  return address;
}

}  // namespace

Result<BoundSocket> BoundSocket::open(const std::string& text, std::uint16_t port) {
  auto address = read_address(text, port);
  if (!address) return socket_failure(EINVAL);

  Descriptor descriptor(socket(address->storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (descriptor.get() < 0) return socket_failure(errno);

  // Only lets a restarted agent take the port over connections that are still closing.
  const int yes = 1;
  setsockopt(descriptor.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  if (bind(descriptor.get(), address->get(), address->size) != 0 || listen(descriptor.get(), 128) != 0 ||
      getsockname(descriptor.get(), address->get(), &address->size) != 0)
    return socket_failure(errno);
  return BoundSocket(std::move(descriptor), address->port());
}

namespace {

Result<std::vector<std::string>> look_up(const std::string& host) {
  addrinfo hints{};
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (const int error = getaddrinfo(host.c_str(), nullptr, &hints, &found); error != 0)
    return failure("connect_failed", gai_strerror(error));

  std::vector<std::string> addresses;
  for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
    std::array<char, NI_MAXHOST> text{};
    getnameinfo(entry->ai_addr, entry->ai_addrlen, text.data(), text.size(), nullptr, 0, NI_NUMERICHOST);
    if (std::ranges::find(addresses, text.data()) == addresses.end()) addresses.emplace_back(text.data());
  }
  freeaddrinfo(found);
  return addresses;
}

Task<Result<TcpConnection>> connect_to_any(std::string host, std::uint16_t port,
                                           std::shared_ptr<ByteStream> stream) {
  Result<std::vector<std::string>> addresses = std::vector<std::string>(1, host);
  if (!read_address(host, port)) addresses = co_await resolve_host(host);
  if (!addresses) co_return pass_on(addresses);

  error_code error = asio::error::host_not_found;
  for (const std::string& address : *addresses) {
    const tcp::endpoint endpoint(asio::ip::make_address(address), port);
    error = co_await stream->connect(endpoint);
    if (!error) co_return TcpConnection(stream);
  }
  co_return failure("connect_failed", error.message());
}

Result<> tls_result(error_code error) {
  if (error) return failure("tls_failed", error.message());
  return {};
}

Task<Result<>> greet_client(std::shared_ptr<ByteStream> stream, TlsIdentity identity) {
  const error_code error = co_await stream->start_tls_server(identity.context());
  co_return tls_result(error);
}

Task<Result<>> greet_server(std::shared_ptr<ByteStream> stream, PinnedServer server) {
  const auto context = pinning_context(server);
  if (!context) co_return pass_on(context);
  const error_code error = co_await stream->start_tls_client(*context, server.name);
  co_return tls_result(error);
}

}  // namespace

Task<Result<std::vector<std::string>>> resolve_host(std::string host) {
  return run_blocking([host = std::move(host)] { return look_up(host); }, Line::peers);
}

Task<Result<TcpConnection>> TcpConnection::open(std::string host, std::uint16_t port, Milliseconds limit) {
  const auto executor = co_await asio::this_coro::executor;
  const auto stream = std::make_shared<ByteStream>(executor);
  auto step = connect_to_any(std::move(host), port, stream);
  co_return co_await within(limit, stream, std::move(step));
}

Task<Result<>> TcpConnection::start_tls(TlsIdentity identity, Milliseconds limit) {
  return within(limit, stream_, greet_client(stream_, std::move(identity)));
}

Task<Result<>> TcpConnection::start_tls(PinnedServer server, Milliseconds limit) {
  return within(limit, stream_, greet_server(stream_, std::move(server)));
}

Task<Descriptor> ListeningSocket::accept() {
  while (true) {
    Descriptor accepted = accept_caller(descriptor_.native_handle(), SOCK_NONBLOCK);
    if (accepted.get() >= 0) co_return accepted;
    if (errno == EAGAIN)
      co_await descriptor_.async_wait(asio::posix::descriptor_base::wait_read, asio::use_awaitable);
    else if (errno != EINTR)
      co_await sleep_for(std::chrono::milliseconds(50));
  }
}

TcpAcceptor::TcpAcceptor(const asio::any_io_executor& executor, BoundSocket socket)
    : socket_(std::make_unique<ListeningSocket>(executor, std::move(socket))) {}

TcpAcceptor::~TcpAcceptor() = default;

Task<TcpConnection> TcpAcceptor::accept() {
  const auto executor = co_await asio::this_coro::executor;
  Descriptor descriptor = co_await socket_->accept();
  co_return TcpConnection(std::make_shared<ByteStream>(executor, std::move(descriptor)));
}

}  // namespace vezuz_izev
