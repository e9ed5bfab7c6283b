#pragma once

#include <filesystem>

#include "foundation/bytes.hpp"
#include "foundation/descriptor.hpp"
#include "foundation/result.hpp"
#include "net/http.hpp"

// Sockets, and TLS on them.
namespace vezuz_izev {

// A listening TCP socket that no child process inherits. Whoever binds it hands it to a `HttpServer` or
// accepts from it. Failures: "address_in_use", "address_unavailable" (no such address or no such family
// here), "socket_failed"; the message is the system's own.
class BoundSocket {
 public:
  // `address` is one of this machine's, such as "127.0.0.1" or "::1"; port 0 takes any free one.
  static Result<BoundSocket> open(const std::string& address, std::uint16_t port);

  std::uint16_t port() const { return port_; }
  Descriptor release() { return std::move(descriptor_); }

 private:
  BoundSocket(Descriptor descriptor, std::uint16_t port) : descriptor_(std::move(descriptor)), port_(port) {}
  Descriptor descriptor_;
  std::uint16_t port_;
};

// A certificate chain and its key, as a server shows them: TLS 1.2 and 1.3, "http/1.1" only. Cheap to copy.
class TlsIdentity {
 public:
  static Result<TlsIdentity> from_pem(std::string_view certificates, std::string_view key);
  static Result<TlsIdentity> from_files(const std::filesystem::path& certificates,
                                        const std::filesystem::path& key);

  struct Context;
  const std::shared_ptr<Context>& context() const { return context_; }

 private:
  explicit TlsIdentity(std::shared_ptr<Context> context) : context_(std::move(context)) {}
  std::shared_ptr<Context> context_;
};

// The one server that a client trusts: its certificate must be signed by this one (or be it) and carry the
// name.
struct PinnedServer {
  Bytes certificate;  // DER
  std::string name;
};

class ByteStream;
class ListeningSocket;

// One TCP connection outside the HTTP server: open or accept it, put TLS on it, make a WebSocket of it. Each
// step has its own time limit and fails with "timed_out" when that passes; the connection is then closed.
// Other failures are "connect_failed", "pin_refused" (the certificate cannot be read), "tls_failed" and
// "websocket_failed", with the reason as message.
class TcpConnection {
 public:
  static Task<Result<TcpConnection>> open(std::string host, std::uint16_t port, Milliseconds limit);

  Task<Result<>> start_tls(TlsIdentity identity, Milliseconds limit);  // as the server
  Task<Result<>> start_tls(PinnedServer server, Milliseconds limit);   // as the client

  explicit TcpConnection(std::shared_ptr<ByteStream> stream) : stream_(std::move(stream)) {}
  const std::shared_ptr<ByteStream>& stream() const { return stream_; }

 private:
  std::shared_ptr<ByteStream> stream_;
};

// Accepts single connections from a socket that has no `HttpServer`.
class TcpAcceptor {
 public:
  TcpAcceptor(const asio::any_io_executor& executor, BoundSocket socket);
  ~TcpAcceptor();
  Task<TcpConnection> accept();

 private:
  std::unique_ptr<ListeningSocket> socket_;
};

}  // namespace vezuz_izev
