#include "tests/support/page.hpp"

#include <fmt/format.h>

#include "foundation/text.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/tls_files.hpp"

namespace vezuz_izev::testing {
namespace {

constexpr auto PATIENCE = std::chrono::minutes(2);
constexpr std::size_t LONGEST_REPLY = 512 << 20;

Task<WebSocket> connect(std::uint16_t port, std::optional<PinnedServer> pin, std::string path,
                        HttpHeaders headers) {
  auto connection = co_await TcpConnection::open("127.0.0.1", port, PATIENCE);
  if (pin) (co_await connection.value().start_tls(*pin, PATIENCE)).value();
  auto socket = co_await open_websocket(std::move(connection.value()), fmt::format("localhost:{}", port),
                                        std::move(path), PATIENCE, LONGEST_REPLY, std::move(headers));
  if (!socket) throw std::runtime_error(socket.error().message);
  co_return std::move(*socket);
}

HttpResponse read_response(RawClient& client) {
  const std::string status_line = client.read("\r\n", PATIENCE);
  HttpResponse response{.status = static_cast<unsigned>(std::stoul(status_line.substr(9)))};
  for (std::string line; (line = client.read("\r\n", PATIENCE)).contains(':');) {
    const std::size_t colon = line.find(':');
    response.headers.add(line.substr(0, colon), std::string(trim(line.substr(colon + 1))));
  }
  if (response.status != 101) response.body = client.read("", PATIENCE);
  return response;
}

}  // namespace

void Page::send(std::string text) {
  runtime_->run(socket_->send(std::move(text))).value();
}

void Page::send_binary(std::string bytes) {
  runtime_->run(socket_->send(WebSocketMessage{std::move(bytes), false})).value();
}

std::string Page::next() {
  auto message = runtime_->run(with_limit(PATIENCE, socket_->receive()));
  if (!message) return "silence";
  return *message ? std::move((*message)->data) : message->error().code;
}

std::string Page::ask(std::string text) {
  // A message above the limit may be cut off while it is being sent; `next` tells.
  std::ignore = runtime_->run(socket_->send(std::move(text)));
  return next();
}

Page open_page(Runtime& runtime, std::uint16_t port, std::string path, HttpHeaders headers,
               std::optional<PinnedServer> pin) {
  return {runtime, runtime.run(connect(port, std::move(pin), std::move(path), std::move(headers)))};
}

Listener::Listener(Runtime& runtime, ListenerRules rules, Transport transport) : runtime_(runtime) {
  std::optional<TlsIdentity> identity;
  if (transport == Transport::tls) {
    const TlsFiles files("localhost");
    identity = TlsIdentity::from_files(files.certificate, files.key).value();
    pin_ = PinnedServer{files.der(), "localhost"};
  }
  server_.emplace(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(), std::move(rules), identity);
}

Page Listener::open(std::string path, HttpHeaders headers) {
  return open_page(runtime_, port(), std::move(path), std::move(headers), pin_);
}

HttpResponse Listener::request(std::string_view method, std::string_view target, HttpHeaders headers,
                               std::string_view body) const {
  if (headers.count("host") == 0) headers.add("Host", fmt::format("localhost:{}", port()));
  if (!body.empty()) headers.add("Content-Length", std::to_string(body.size()));
  headers.add("Connection", "close");
  std::string head = fmt::format("{} {} HTTP/1.1\r\n", method, target);
  for (const auto& [name, value] : headers) head += fmt::format("{}: {}\r\n", name, value);
  RawClient client(port());
  return read_response(client.send(head + "\r\n").send(body));
}

HttpResponse Listener::handshake_response(std::string_view path, HttpHeaders headers) const {
  headers.add("Connection", "Upgrade");
  headers.add("Upgrade", "websocket");
  headers.add("Sec-WebSocket-Version", "13");
  headers.add("Sec-WebSocket-Key", "dGhlIHNhbXBsZSBub25jZQ==");
  return request("GET", path, std::move(headers));
}

std::string Listener::handshake(std::string_view path, HttpHeaders headers) const {
  const HttpResponse response = handshake_response(path, std::move(headers));
  return response.status == 101 ? "101" : fmt::format("{} {}", response.status, response.body);
}

std::string text_at(const Json& value, std::initializer_list<std::string_view> path) {
  const Json* found = &value;
  for (const auto name : path) {
    found = found->find(name);
    if (found == nullptr) return "(missing)";
  }
  return found->text() != nullptr ? *found->text() : write_json(*found);
}

}  // namespace vezuz_izev::testing
