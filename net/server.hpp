#pragma once

#include "net/connection.hpp"
#include "net/websocket.hpp"

// The HTTP/1.1 server of every listener. What a dialect answers, and what it refuses in which words, is data.
// Large bodies of all listeners share what memory there is for them (`message_budget.hpp`) until they have
// been answered.
namespace vezuz_izev {

using HttpHandler = std::function<Task<HttpResponse>(HttpRequest)>;

enum class Method { get, post, options };  // GET routes answer HEAD too, without the body

constexpr std::size_t DEFAULT_BODY_LIMIT = 2 << 20;

// What happens to a request whose body is above the route's limit.
enum class OversizedBody {
  refused,      // the listener's `body_too_large`, before the handler is asked
  handed_over,  // the handler sees `body_too_large` and answers in its own way
};

struct Route {
  std::string path;  // matched exactly
  Method method = Method::get;
  HttpHandler handler;
  std::size_t body_limit = DEFAULT_BODY_LIMIT;
  OversizedBody oversized_body = OversizedBody::refused;
};

// The request must name this machine ("localhost" or "127.0.0.1") and the listener's port, or no port: pages
// of other sites that rebind their name to a loopback address end here.
struct HostRule {
  HttpResponse refusal;  // 421 in the dialect's own words
  bool port_required = false;
  bool only_first_header = false;  // else a second Host header is refused
  bool case_matters = false;
  std::optional<std::uint16_t> port;  // in place of the listener's own
};

// For handlers that ask it themselves, after other checks.
bool host_is_loopback(const HttpRequest& request, const HostRule& rule);

struct ListenerRules {
  std::optional<HostRule> host;  // judged before anything else, unknown paths included
  std::vector<Route> routes;     // a known path with another method is answered 405 with `allow` and no body

  // Whether a person knows who asks. Until then the request, and the session that it may open, stand behind
  // those of people we know.
  std::function<bool(const HttpRequest&)> is_known;

  HttpResponse not_found = {.status = 404};
  HttpResponse body_too_large =
      text_response(413, "Failed to buffer the request body: length limit exceeded");
  Milliseconds handshake_limit = std::chrono::seconds(10);  // of TLS
  Milliseconds head_limit = std::chrono::seconds(10);       // of a request, from its first byte
};

// One listening socket being served. Letting go of it shuts it down in the background.
class HttpServer {
 public:
  HttpServer(const asio::any_io_executor& executor, BoundSocket socket, ListenerRules rules,
             std::optional<TlsIdentity> identity = std::nullopt);
  HttpServer(HttpServer&&) = default;
  HttpServer& operator=(HttpServer&&) = delete;
  ~HttpServer();

  std::uint16_t port() const;

  // Accepts no more connections; requests in progress are finished. WebSocket sessions are not touched.
  void shut_down();
  Event& finished();

  // Shuts down, waits, and closes what is still open when the patience is over.
  Task<> stop(Milliseconds patience = std::chrono::seconds(2));

  struct State;

 private:
  std::shared_ptr<State> state_;
};

}  // namespace vezuz_izev
