#pragma once

#include "foundation/json.hpp"
#include "net/server.hpp"

// An endpoint on a free port, and web pages that talk to it.
//
//   SigningSetup setup;
//   Runtime runtime;
//   Listener listener(runtime, some_rules(setup.service));
//   Page page = listener.open("/plugin", {{"Origin", "https://portal.vn"}});
//   EXPECT_EQ(page.ask("version?"), "1.0");
//   EXPECT_EQ(listener.handshake("/plugin", {{"Origin", "null"}}), "403 refused");
namespace vezuz_izev::testing {

// One open WebSocket. Letting go of it is a page that leaves.
class Page {
 public:
  Page(Runtime& runtime, WebSocket socket) : runtime_(&runtime), socket_(std::move(socket)) {}

  void send(std::string text);
  void send_binary(std::string bytes);

  // The next frame, or why there is none: "peer_closed", "connection_ended", or "silence" after two
  // minutes.
  std::string next();
  Json reply() { return parse_json(next()).value(); }
  std::string ask(std::string text);  // `send`, then `next`

  void leave() { socket_.reset(); }

 private:
  Runtime* runtime_;
  std::optional<WebSocket> socket_;
};

// A page at any port of this machine; over TLS where a server is pinned. Throws when the handshake is
// refused.
Page open_page(Runtime& runtime, std::uint16_t port, std::string path, HttpHeaders headers,
               std::optional<PinnedServer> pin = {});

enum class Transport { plain, tls };

// A Host header that names the listener is added where `headers` have none.
class Listener {
 public:
  Listener(Runtime& runtime, ListenerRules rules, Transport transport = Transport::plain);

  std::uint16_t port() const { return server_->port(); }

  Page open(std::string path, HttpHeaders headers = {});  // throws when the handshake is refused

  // One request with exactly these headers, on a connection of its own. For plain listeners.
  HttpResponse request(std::string_view method, std::string_view target, HttpHeaders headers = {},
                       std::string_view body = {}) const;

  // The answer to an opening handshake; and the same in short: "101", or the status, a space and the body.
  HttpResponse handshake_response(std::string_view path, HttpHeaders headers = {}) const;
  std::string handshake(std::string_view path, HttpHeaders headers = {}) const;

 private:
  Runtime& runtime_;
  std::optional<PinnedServer> pin_;
  std::optional<HttpServer> server_;
};

// The member at the end of a path: a text as it is, any other value as JSON, else "(missing)".
std::string text_at(const Json& value, std::initializer_list<std::string_view> path);

}  // namespace vezuz_izev::testing
