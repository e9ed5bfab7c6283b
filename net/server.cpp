#include "net/server.hpp"

#include <boost/beast/http/error.hpp>

#include <charconv>
#include <unordered_set>

#include "foundation/text.hpp"
#include "net/listening_socket.hpp"
#include "net/request_reader.hpp"
#include "net/response_writer.hpp"
#include "net/tls.hpp"
#include "net/upgrade.hpp"

namespace vezuz_izev {
namespace {

constexpr auto PATIENCE = std::chrono::seconds(2);

using HttpError = beast::http::error;

bool serves(Method method, std::string_view name) {
  switch (method) {
    case Method::get:
      return name == "GET" || name == "HEAD";
    case Method::post:
      return name == "POST";
    case Method::options:
      return name == "OPTIONS";
  }
  return false;
}

std::string_view names_of(Method method) {
  switch (method) {
    case Method::get:
      return "GET,HEAD";
    case Method::post:
      return "POST";
    case Method::options:
      return "OPTIONS";
  }
  return "";
}

}  // namespace

// ---- The Host rule

bool host_is_loopback(const HttpRequest& request, const HostRule& rule) {
  const auto values = request.headers.all("host");
  if (values.empty() || (values.size() > 1 && !rule.only_first_header)) return false;
  std::string_view authority = values.front();
  if (authority.empty() || !is_visible_ascii(authority)) return false;

  authority.remove_prefix(authority.rfind('@') + 1);
  const std::size_t colon = authority.rfind(':');
  const std::string_view host = authority.substr(0, colon);
  if (host != "127.0.0.1" && (rule.case_matters ? std::string(host) : ascii_lower(host)) != "localhost")
    return false;

  if (colon == authority.npos) return !rule.port_required;
  const std::string_view digits = authority.substr(colon + 1);
  std::uint16_t port = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), port);
  return error == std::errc() && end == digits.end() && port == rule.port.value_or(request.local_port);
}

// ---- The server

// One accepted connection. All but `task` belongs to its strand.
struct OpenConnection {
  explicit OpenConnection(const asio::any_io_executor& executor) : strand(strand_of(executor)) {}

  const asio::any_io_executor strand;
  TaskHandle task;
  std::shared_ptr<ByteStream> stream;  // none any more when a WebSocket session has it
  std::shared_ptr<CancellationSignal> client_gone = std::make_shared<CancellationSignal>();
  bool idle = true;  // no whole request has come since the last reply
};

using Connection = std::shared_ptr<OpenConnection>;

struct HttpServer::State {
  State(asio::any_io_executor used, ListenerRules given, std::uint16_t bound,
        std::optional<TlsIdentity> shown)
      : executor(std::move(used)), rules(std::move(given)), port(bound), identity(std::move(shown)) {}

  const asio::any_io_executor executor;
  const ListenerRules rules;
  const std::uint16_t port;
  const std::optional<TlsIdentity> identity;

  std::mutex mutex;  // for the four below
  TaskHandle accepting;
  bool listening = true;
  std::unordered_set<Connection> connections;
  Event finished;

  std::atomic<bool> stopping = false;

  void enter(const Connection& connection, Task<> serving) {
    std::lock_guard lock(mutex);
    connections.insert(connection);
    connection->task = spawn(connection->strand, std::move(serving));
  }

  void leave(const Connection& connection) {
    std::lock_guard lock(mutex);
    connections.erase(connection);
    if (!listening && connections.empty()) finished.fire();
  }

  void stop_listening() {
    std::lock_guard lock(mutex);
    listening = false;
    if (connections.empty()) finished.fire();
  }

  void cancel(const OpenConnection& connection) {
    std::lock_guard lock(mutex);
    TaskHandle(connection.task).cancel();
  }

  void shut_down() {
    if (stopping.exchange(true)) return;
    std::lock_guard lock(mutex);
    accepting.cancel();
    for (const Connection& connection : connections)
      asio::post(connection->strand, [connection] {
        if (connection->idle && connection->stream) connection->stream->close();
      });
  }

  void cancel_all() {
    std::lock_guard lock(mutex);
    for (const Connection& connection : connections) connection->task.cancel();
  }
};

namespace {

using ServerState = std::shared_ptr<HttpServer::State>;

// Runs a handler while the client is there, and a moment longer.
Task<HttpResponse> run_handler(ServerState server, Connection connection, const Route& route,
                               HttpRequest request) {
  struct Watch {
    ByteStream& stream;
    asio::steady_timer patience;
    ~Watch() { stream.stop_watching(); }
  } watch{*connection->stream, asio::steady_timer(connection->strand)};
  connection->stream->watch([&] {
    connection->client_gone->fire();
    watch.patience.expires_after(PATIENCE);
    watch.patience.async_wait([server, connection](error_code cancelled) {
      if (!cancelled) server->cancel(*connection);
    });
  });
  Task<HttpResponse> handling = route.handler(std::move(request));
  co_return co_await std::move(handling);
}

HttpResponse method_not_allowed(const std::string& allowed) {
  return {.status = 405, .headers = {{"allow", allowed}}};
}

Task<HttpResponse> answer(ServerState server, Connection connection, RequestReader& reader) {
  HttpRequest& request = reader.request();
  request.local_port = server->port;
  request.client_gone = connection->client_gone;
  const ListenerRules& rules = server->rules;
  if (rules.host && !host_is_loopback(request, *rules.host)) co_return rules.host->refusal;

  const Route* found = nullptr;
  std::string allowed;
  for (const Route& route : rules.routes) {
    if (route.path != request.path) continue;
    if (!found && serves(route.method, request.method)) found = &route;
    if (!allowed.empty()) allowed += ',';
    allowed += names_of(route.method);
  }
  if (allowed.empty()) co_return rules.not_found;
  if (!found) co_return method_not_allowed(allowed);

  trust(connection->strand, rules.is_known && rules.is_known(request));
  const error_code error = co_await reader.read_body(found->body_limit);
  if (error == HttpError::body_limit) {
    if (found->oversized_body == OversizedBody::refused) co_return rules.body_too_large;
    request.body.clear();
    request.body_too_large = true;
  } else if (error) {
    co_return text_response(400, "Failed to buffer the request body: " + error.message());
  }
  co_return co_await run_handler(server, connection, *found, std::move(request));
}

Task<> run_session(std::shared_ptr<WebSocketUpgrade> upgrade, WebSocket socket) {
  Task<> session = upgrade->session(std::move(socket));
  co_await std::move(session);
}

// What a client hears whose request cannot be read; nothing when it is gone.
std::optional<HttpResponse> refuse_head(error_code error) {
  if (error.category() != make_error_code(HttpError::bad_method).category()) return std::nullopt;
  return HttpResponse{.status = error == HttpError::header_limit ? 431u : 400u};
}

enum class Next { request, goodbye, nothing };

Task<Next> serve_request(ServerState server, Connection connection, RequestReader& reader) {
  connection->idle = true;
  if (server->stopping) co_return Next::goodbye;
  error_code error = co_await reader.read_head(server->rules.head_limit);
  connection->idle = false;
  if (error) {
    const auto refusal = refuse_head(error);
    const ResponseForm last{.keeps_alive = false};
    if (refusal) co_await write_response(*connection->stream, *refusal, last);
    co_return Next::goodbye;
  }

  const bool is_head = reader.request().method == "HEAD";
  const unsigned version = reader.request().version;
  const HttpResponse response = co_await answer(server, connection, reader);
  const bool goes_on = reader.complete() && reader.keeps_alive() && !server->stopping;
  const ResponseForm form{
      .without_body = is_head, .keeps_alive = goes_on || response.upgrade, .version = version};
  const Writing writing(reader.peer(), connection->strand, response.body.size());
  error = co_await write_response(*connection->stream, response, form);
  if (response.after_sending) response.after_sending(!error && !is_head);
  if (error || !response.upgrade) co_return goes_on && !error ? Next::request : Next::goodbye;

  const auto stream = std::exchange(connection->stream, nullptr);
  stream->put_back(reader.rest());
  WebSocket socket = open_accepted(stream, response.upgrade->message_limit);
  spawn(connection->strand, run_session(response.upgrade, std::move(socket)));
  co_return Next::nothing;
}

Task<> serve(ServerState server, Connection connection, Descriptor descriptor) {
  struct Leaving {
    const ServerState& server;
    const Connection& connection;
    ~Leaving() {
      // A read that waits for the client would keep the connection open after a handler that was cancelled.
      if (connection->stream) connection->stream->close();
      server->leave(connection);
    }
  } leaving{server, connection};

  const auto stream = std::make_shared<ByteStream>(connection->strand, std::move(descriptor));
  connection->stream = stream;
  stream->place.emplace(stream, server->port, server->identity.has_value());
  if (server->identity) {
    Task<error_code> handshake = stream->start_tls_server(server->identity->context());
    const auto error = co_await with_limit(server->rules.handshake_limit, std::move(handshake));
    if (!error || *error) co_return;
  }
  RequestReader reader(stream);
  Next next = Next::request;
  while (next == Next::request) next = co_await serve_request(server, connection, reader);
  if (next == Next::goodbye) co_await stream->finish();
}

Task<> accept_connections(ServerState server, BoundSocket bound) {
  struct Listening {
    const ServerState& server;
    ~Listening() { server->stop_listening(); }
  } listening{server};

  const auto executor = co_await asio::this_coro::executor;
  ListeningSocket socket(executor, std::move(bound));
  while (true) {
    Descriptor descriptor = co_await socket.accept();
    const auto connection = std::make_shared<OpenConnection>(server->executor);
    server->enter(connection, serve(server, connection, std::move(descriptor)));
  }
}

}  // namespace

HttpServer::HttpServer(const asio::any_io_executor& executor, BoundSocket socket, ListenerRules rules,
                       std::optional<TlsIdentity> identity)
    : state_(std::make_shared<State>(runtime_of(executor), std::move(rules), socket.port(),
                                     std::move(identity))) {
  std::lock_guard lock(state_->mutex);
  state_->accepting = spawn(state_->executor, accept_connections(state_, std::move(socket)));
}

HttpServer::~HttpServer() {
  if (state_) state_->shut_down();
}

std::uint16_t HttpServer::port() const {
  return state_->port;
}

void HttpServer::shut_down() {
  state_->shut_down();
}

Event& HttpServer::finished() {
  return state_->finished;
}

Task<> HttpServer::stop(Milliseconds patience) {
  const auto state = state_;
  state->shut_down();
  const auto executor = co_await asio::this_coro::executor;
  Deadline deadline(executor, patience);
  if (co_await first_of(state->finished, deadline.passed()) == 0) co_return;
  state->cancel_all();
  co_await state->finished.wait();
}

}  // namespace vezuz_izev
