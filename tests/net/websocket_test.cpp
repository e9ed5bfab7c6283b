#include "net/websocket.hpp"

#include <gtest/gtest.h>

#include <fstream>

#include "foundation/encoding.hpp"
#include "foundation/files.hpp"
#include "net/server.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/tls_files.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::RawClient;
using testing::TlsFiles;

constexpr std::size_t MESSAGE_LIMIT = 4 << 20;

// What a page can ask of the session: an echo, a close, or something that waits for the user.
struct Session {
  std::atomic<bool> cancelled = false, ended = false;
  std::string end;
};

Task<std::string> sign_after(std::chrono::nanoseconds user, CancellationSignal& cancel) {
  const auto executor = co_await asio::this_coro::executor;
  Deadline decision(executor, user);
  co_return co_await first_of(cancel, decision.passed()) == 0 ? "cancelled" : "signed";
}

Task<bool> answer_busy(WebSocket& socket, WebSocketMessage message) {
  const auto sent = co_await socket.send("busy: " + message.data);
  co_return sent.has_value();
}

Task<> run_session(WebSocket socket, Session& session) {
  auto message = co_await socket.receive();
  while (message) {
    if (message->data == "close") {
      co_await socket.close(1008, "website not authorized");
      co_return;
    }
    if (message->data.starts_with("sign")) {
      auto operation = sign_after(message->data == "sign" ? 50ms : 1h, *socket.peer_gone());
      auto busy = [&](WebSocketMessage other) { return answer_busy(socket, std::move(other)); };
      const auto result = co_await run_while_connected(socket, std::move(operation), busy);
      session.cancelled = socket.peer_gone()->fired();
      if (!result) break;
      message->data = *result;
    }
    co_await socket.send(std::move(*message));
    message = co_await socket.receive();
  }
  if (!message) session.end = message.error().code;
  session.ended = true;
}

Task<HttpResponse> upgrade(HttpRequest request, Session& session) {
  if (auto refusal = refuse_handshake(request)) co_return *refusal;
  auto run = [&session](WebSocket socket) { return run_session(std::move(socket), session); };
  const HttpHeaders headers{{"access-control-allow-private-network", "true"}};
  co_return accept_websocket(request, run, MESSAGE_LIMIT, headers);
}

struct WebSockets : ::testing::Test {
  ListenerRules rules() {
    return {.routes = {
                {"/plugin", Method::get, [this](HttpRequest r) { return upgrade(std::move(r), session); }}}};
  }

  WebSocket connect() {
    return runtime.run([](std::uint16_t port) -> Task<WebSocket> {
      auto connection = co_await TcpConnection::open("127.0.0.1", port, 30s);
      auto socket = co_await open_websocket(std::move(*connection), "localhost", "/plugin", 30s);
      co_return std::move(*socket);
    }(port));
  }

  std::string ask(WebSocket& socket, std::string text) {
    EXPECT_TRUE(runtime.run(socket.send(std::move(text))));
    return next(socket);
  }

  std::string next(WebSocket& socket) {
    const auto reply = runtime.run(socket.receive());
    return reply ? reply->data : reply.error().code;
  }

  std::string end_of_session() {
    for (int i = 0; i < 30'000 && !session.ended; ++i) runtime.run(sleep_for(1ms));
    return session.ended ? session.end : "never";
  }

  Session session;
  Runtime runtime;
  HttpServer server{runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(), rules()};
  const std::uint16_t port = server.port();
};

constexpr std::string_view HANDSHAKE =
    "GET /plugin HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: WebSocket\r\n"
    "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\n\r\n";

std::string without(std::string text, std::string_view header) {
  const std::size_t at = text.find(header);
  return text.erase(at, text.find('\n', at) + 1 - at);
}

TEST_F(WebSockets, open_with_the_standard_headers_only) {
  RawClient client(port);
  const std::string reply = client.send(HANDSHAKE).read("\r\n\r\n");
  EXPECT_EQ(without(reply, "date"),
            "HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: websocket\r\n"
            "sec-websocket-accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\naccess-control-allow-private-network: "
            "true\r\n\r\n");

  // "hi", masked with zeros, sent in two frames; the reply is one.
  client.send(std::string_view("\x01\x81\0\0\0\0h\x80\x81\0\0\0\0i", 14));
  EXPECT_EQ(client.read("hi"), "\x81\x02hi");
}

TEST_F(WebSockets, refuse_other_requests_in_a_fixed_order) {
  std::string request(HANDSHAKE);
  request.insert(request.find("Upgrade: "), "Connection: close\r\n");
  const auto reply = [&] {
    const std::string text = testing::reply_to(port, request);
    return text.substr(9, 4) + text.substr(text.find("\r\n\r\n") + 4);
  };
  const auto first_line = [&](std::string line) { request.replace(0, request.find("\r\n"), line); };
  first_line("GET /plugin HTTP/1.0");
  EXPECT_EQ(reply(), "426 WebSocket request couldn't be upgraded since no upgrade state was present");
  request = without(request, "Sec-WebSocket-Version");
  EXPECT_EQ(reply(), "400 `Sec-WebSocket-Version` header did not include '13'");
  request = without(request, "Sec-WebSocket-Key");
  EXPECT_EQ(reply(), "400 `Sec-WebSocket-Key` header missing");
  request = without(request, "Upgrade: ");
  EXPECT_EQ(reply(), "400 `Upgrade` header did not include 'websocket'");
  request = without(request, "Connection: Up");
  EXPECT_EQ(reply(), "400 Connection header did not include 'upgrade'");
  first_line("HEAD /plugin HTTP/1.1");
  EXPECT_EQ(reply(), "405 ");

  HttpRequest no_key{.method = "GET", .headers = {{"Connection", "upgrade"}, {"Upgrade", "websocket"}}};
  EXPECT_TRUE(refuse_handshake(no_key, HandshakeOrder::key_before_version)->body.contains("Key"));
  EXPECT_TRUE(refuse_handshake(no_key, HandshakeOrder::version_before_key)->body.contains("Version"));
}

TEST_F(WebSockets, carry_messages_up_to_their_limit) {
  WebSocket socket = connect();
  EXPECT_EQ(ask(socket, "Hóa đơn"), "Hóa đơn");
  EXPECT_EQ(ask(socket, std::string(MESSAGE_LIMIT, 'x')).size(), MESSAGE_LIMIT);
  WebSocketMessage binary{.data = "\xFF", .is_text = false};
  ASSERT_TRUE(runtime.run(socket.send(binary)));
  EXPECT_FALSE(runtime.run(socket.receive())->is_text);

  EXPECT_EQ(ask(socket, std::string(MESSAGE_LIMIT + 1, 'x')), "peer_closed");
  EXPECT_EQ(end_of_session(), "connection_failed");
}

TEST_F(WebSockets, take_room_only_for_what_has_come) {
  RawClient client(port);
  client.send(HANDSHAKE).read("\r\n\r\n");
  const auto pages = [] {
    std::size_t whole = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> whole >> resident;
    return resident;
  };
  const std::size_t before = pages();
  client.send(std::string_view("\x82\xFF\0\0\0\0\0\x40\0\0\0\0\0\0some", 18));  // of 4 MiB
  runtime.run(sleep_for(50ms));
  EXPECT_LT(pages(), before + MESSAGE_LIMIT / 4096 / 4);
}

TEST_F(WebSockets, end_on_text_that_is_not_utf8) {
  WebSocket socket = connect();
  EXPECT_EQ(ask(socket, "\xFF"), "peer_closed");
  EXPECT_EQ(end_of_session(), "connection_failed");
}

TEST_F(WebSockets, answer_pings_while_the_session_is_busy) {
  WebSocket socket = connect();
  ASSERT_TRUE(runtime.run(socket.send("sign for ever")));
  ASSERT_TRUE(runtime.run(socket.ping("alive?")));
  for (int i = 0; i < 30'000 && socket.signs_of_life() == 0; ++i) runtime.run(sleep_for(1ms));
  EXPECT_EQ(socket.signs_of_life(), 1);
}

TEST_F(WebSockets, close_with_a_code_and_a_reason) {
  RawClient client(port);
  client.send(HANDSHAKE).read("\r\n\r\n");
  client.send(std::string_view("\x81\x85\0\0\0\0close", 11));
  EXPECT_EQ(client.read("authorized"), "\x88\x18\x03\xF0website not authorized");
  client.send(std::string_view("\x88\x80\0\0\0\0", 6));
  client.read();
  EXPECT_TRUE(client.closed());
}

TEST_F(WebSockets, refuse_further_requests_while_the_user_decides) {
  WebSocket socket = connect();
  ASSERT_TRUE(runtime.run(socket.send("sign")));
  EXPECT_EQ(ask(socket, "one more"), "busy: one more");
  EXPECT_EQ(next(socket), "signed");
  EXPECT_EQ(ask(socket, "and on"), "and on");
  EXPECT_FALSE(session.cancelled);
}

TEST_F(WebSockets, cancel_what_a_page_asked_for_when_it_leaves) {
  {
    WebSocket socket = connect();
    ASSERT_TRUE(runtime.run(socket.send("sign for ever")));
    EXPECT_EQ(ask(socket, "busy?"), "busy: busy?");
  }
  EXPECT_EQ(end_of_session(), "");  // it left while it was asked to sign
  EXPECT_TRUE(session.cancelled);
}

TEST_F(WebSockets, outlive_the_stop_of_their_server) {
  WebSocket socket = connect();
  runtime.run(server.stop());
  EXPECT_EQ(ask(socket, "still here"), "still here");
}

// ---- Between two agents: TLS with a certificate that the client knows beforehand

Task<Result<std::string>> greet(std::uint16_t port, PinnedServer server) {
  auto connection = co_await TcpConnection::open("127.0.0.1", port, 30s);
  if (!connection) co_return pass_on(connection);
  const auto secure = co_await connection->start_tls(std::move(server), 30s);
  if (!secure) co_return pass_on(secure);
  auto socket = co_await open_websocket(std::move(*connection), "192.168.1.2:4000", "/remote/v2/x", 30s);
  if (!socket) co_return pass_on(socket);
  co_await socket->send("hello");
  auto reply = co_await socket->receive();
  if (!reply) co_return pass_on(reply);
  co_return std::move(reply->data);
}

Task<> serve_one(TcpAcceptor& acceptor, TlsIdentity identity) {
  auto connection = co_await acceptor.accept();
  const auto secure = co_await connection.start_tls(std::move(identity), 30s);
  if (!secure) co_return;
  auto socket = co_await accept_websocket(std::move(connection), 30s);
  if (!socket) co_return;
  auto message = co_await socket->receive();
  if (message) co_await socket->send(std::move(*message));
}

TEST(PinnedConnections, trust_one_certificate_under_its_name) {
  const TlsFiles ours("requester"), other("requester");
  Runtime runtime;
  auto socket = BoundSocket::open("127.0.0.1", 0).value();
  const std::uint16_t port = socket.port();
  TcpAcceptor acceptor(runtime.executor(), std::move(socket));
  const auto identity = TlsIdentity::from_files(ours.certificate, ours.key).value();
  const auto outcome = [&](PinnedServer pinned) {
    auto serving = runtime.spawn(serve_one(acceptor, identity));
    const auto reply = runtime.run(greet(port, std::move(pinned)));
    serving.cancel();  // who leaves at once may never have been let in
    runtime.run(serving.finished().wait());
    return reply ? *reply : reply.error().code;
  };
  EXPECT_EQ(outcome({ours.der(), "requester"}), "hello");
  EXPECT_EQ(outcome({other.der(), "requester"}), "tls_failed");
  EXPECT_EQ(outcome({ours.der(), "some name"}), "tls_failed");
  EXPECT_EQ(outcome({{}, "requester"}), "pin_refused");
}

TEST(Connections, fail_at_their_time_limit) {
  Runtime runtime;
  const auto silent = BoundSocket::open("127.0.0.1", 0).value();
  const auto outcome = runtime.run([](std::uint16_t port) -> Task<Result<>> {
    auto connection = co_await TcpConnection::open("127.0.0.1", port, 30s);
    const auto socket = co_await open_websocket(std::move(*connection), "localhost", "/", 50ms);
    if (!socket) co_return pass_on(socket);
    co_return Result<>();
  }(silent.port()));
  EXPECT_EQ(outcome.error().code, "timed_out");
}

}  // namespace
}  // namespace vezuz_izev
