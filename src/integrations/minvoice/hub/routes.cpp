#include "dialect/guards.hpp"
#include "foundation/text.hpp"
#include "integrations/minvoice/hub/session.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev::minvoice {
namespace {

using Hub = std::shared_ptr<HubState>;

// ---- What is asked of a request

// Of a repeated name the last value counts.
std::optional<std::string> query_value(const HttpRequest& request, std::string_view wanted) {
  std::optional<std::string> found;
  for (auto& [name, value] : read_form(request.query.value_or("")))
    if (name == wanted) found = std::move(value);
  return found;
}

bool asks_for_websocket(const HttpRequest& request) {
  return equal_ignoring_ascii_case(query_value(request, "transport").value_or(""), "webSockets");
}

Result<std::shared_ptr<HubConnection>> connection_of(const HubState& hub, const HttpRequest& request) {
  return hub.check_connection_token(query_value(request, "connectionToken").value_or(""));
}

// Only the two ways to invoke insist on it. The other routes serve any website: without a page's token they
// reach nothing of that page.
Result<std::string> check_minvoice_origin(const HubState& hub, const HttpRequest& request) {
  const auto header = request.headers.first("origin");
  if (!header || !is_visible_ascii(*header))
    return failure("missing_origin", "D-Erazado SignalR requests must include an Origin header");
  auto origin = validate_origin(*header);
  if (origin && !origin_is_listed(hub.dialect.origins, *origin))
    return failure("origin_not_allowed", "D-Erazado origin is not allowed");
  return origin;
}

// ---- Replies

// The origin is repeated whoever it is, so that a refused page can read why.
HttpResponse hub_reply(const HttpRequest& request, unsigned status, std::string body,
                       std::string content_type = "application/json") {
  HttpHeaders headers{{"content-type", std::move(content_type)},
                      {"access-control-allow-methods", "GET,POST,OPTIONS"},
                      {"access-control-allow-headers", "content-type,accept,x-requested-with"},
                      {"access-control-allow-private-network", "true"},
                      {"access-control-allow-credentials", "true"}};
  if (const auto origin = request.headers.first("origin"))
    headers.add("access-control-allow-origin", std::string(*origin));
  return {.status = status, .headers = std::move(headers), .body = std::move(body)};
}

HttpResponse refusal(const HttpRequest& request, unsigned status, std::string_view message) {
  return hub_reply(request, status, write_json(JsonObject{{"error", message}}));
}

// ---- The two transports

HttpResponse open_session(const Hub& hub, std::shared_ptr<HubConnection> connection,
                          const HttpRequest& request, SessionStart start) {
  auto origin = check_minvoice_origin(*hub, request);
  if (!origin) return refusal(request, 403, origin.error().message);
  if (refuse_handshake(request))
    return refusal(request, 400, "webSockets transport requires a WebSocket upgrade");
  const HubPage page{hub, std::move(connection), std::move(*origin)};
  return accept_websocket(request, std::bind_front(run_minvoice_ws_session, page, start), HUB_MESSAGE_LIMIT);
}

// A poll whose client has left takes nothing: the message is for its next one.
Task<std::optional<std::string>> wait_for_message(HubConnection& connection, Milliseconds limit,
                                                  Event& client_gone, Event& recalled) {
  if (auto message = connection.take_hub_message()) co_return message;
  Deadline deadline(co_await asio::this_coro::executor, limit);
  while (true) {
    const auto wake = connection.wake();
    const std::size_t first = co_await first_of(client_gone, *wake, recalled, deadline.passed());
    if (first == 0) co_return std::nullopt;
    auto [had_wake_up, message] = connection.answer_wake();
    if (message || had_wake_up || first > 1) co_return std::move(message);
  }
}

Task<HttpResponse> serve_long_poll(Hub hub, std::shared_ptr<HubConnection> connection, HttpRequest request) {
  const HubConnection::Visit visit(co_await asio::this_coro::executor, connection);
  const auto message =
      co_await wait_for_message(*connection, hub->times.long_poll, *request.client_gone, visit.recalled());
  if (!message) co_return hub_reply(request, 200, hub->init_message());

  HttpResponse reply = hub_reply(request, 200, *message);
  reply.after_sending = [connection, message](bool was_sent) {
    if (!was_sent) connection->put_back(*message);
  };
  co_return reply;
}

// ---- The routes

Task<HttpResponse> handle_signalr_negotiate(Hub hub, HttpRequest request) {
  const std::string token = hub->register_connection(check_minvoice_origin(*hub, request).value_or(""));
  // Seconds. The page goes by them; the hub does not.
  co_return hub_reply(request, 200,
                      write_json(JsonObject{
                          {"ConnectionId", token},
                          {"ConnectionTimeout", 120.0},
                          {"ConnectionToken", token},
                          {"DisconnectTimeout", 60.0},
                          {"KeepAliveTimeout", 40.0},
                          {"LongPollDelay", 0.0},
                          {"ProtocolVersion", "1.5"},
                          {"TransportConnectTimeout", 5.0},
                          {"TryWebSockets", true},
                          {"Url", "/signalr"},
                      }));
}

Task<HttpResponse> handle_signalr_connect(Hub hub, HttpRequest request) {
  const auto connection = connection_of(*hub, request);
  if (!connection) co_return refusal(request, 400, connection.error().message);
  if (asks_for_websocket(request)) co_return open_session(hub, *connection, request, SessionStart::fresh);
  co_return hub_reply(request, 200, hub->init_message());
}

Task<HttpResponse> handle_signalr_start(Hub, HttpRequest request) {
  co_return hub_reply(request, 200, R"({"Response":"started"})");
}

Task<HttpResponse> handle_signalr_poll(Hub hub, HttpRequest request) {
  const auto connection = connection_of(*hub, request);
  if (!connection) co_return refusal(request, 400, connection.error().message);
  co_return co_await serve_long_poll(hub, *connection, std::move(request));
}

Task<HttpResponse> handle_signalr_reconnect(Hub hub, HttpRequest request) {
  const auto connection = connection_of(*hub, request);
  if (!connection) co_return refusal(request, 400, connection.error().message);
  if (asks_for_websocket(request)) co_return open_session(hub, *connection, request, SessionStart::resumed);
  co_return co_await serve_long_poll(hub, *connection, std::move(request));
}

Task<HttpResponse> handle_signalr_send(Hub hub, HttpRequest request) {
  SecretText form = take_secret(std::move(request.body));
  auto origin = check_minvoice_origin(*hub, request);
  if (!origin) co_return refusal(request, 403, origin.error().message);
  const auto connection = connection_of(*hub, request);
  if (!connection) co_return refusal(request, 400, connection.error().message);
  auto room = hub->room_for_call(form.size());
  if (!room) co_return refusal(request, 429, room.error().message);
  auto invocation =
      co_await run_blocking([form = std::move(form)] { return read_signalr_data_field(form.view()); });
  if (!invocation) co_return refusal(request, 400, invocation.error().message);

  const auto id = invocation->invocation_id ? invocation->invocation_id : query_value(request, "I");
  HttpResponse acknowledgement = hub_reply(request, 200, hub_ack(id));
  // The answer travels by another connection, and would overtake the acknowledgement if its work began now.
  acknowledgement.after_sending =
      [executor = co_await asio::this_coro::executor, page = HubPage{hub, *connection, std::move(*origin)},
       kept = std::make_shared<HubInvocation>(std::move(*invocation)), room = std::move(*room)](bool) {
        // The connection may serve another page next.
        const auto apart = strand_of(runtime_of(executor));
        trust(apart, is_trusted(executor));
        start_dispatch(apart, page, std::move(*kept), room);
      };
  co_return acknowledgement;
}

Task<HttpResponse> handle_signalr_ping(Hub, HttpRequest request) {
  co_return hub_reply(request, 200, R"({"Response":"pong"})");
}

Task<HttpResponse> handle_signalr_abort(Hub hub, HttpRequest request) {
  if (const auto connection = connection_of(*hub, request)) {
    hub->forget(*connection);
    (*connection)->page_has_gone();
  }
  co_return hub_reply(request, 200, "", "text/plain");
}

Task<HttpResponse> handle_signalr_preflight(HttpRequest request) {
  co_return hub_reply(request, 204, "", "text/plain");
}

struct HubRoute {
  const char* path;
  Task<HttpResponse> (*handler)(Hub, HttpRequest);
  bool reads_body = false;  // and so takes no GET
};

constexpr HubRoute ROUTES[] = {
    {"/signalr/negotiate", handle_signalr_negotiate}, {"/signalr/connect", handle_signalr_connect},
    {"/signalr/start", handle_signalr_start},         {"/signalr/poll", handle_signalr_poll},
    {"/signalr/reconnect", handle_signalr_reconnect}, {"/signalr/send", handle_signalr_send, true},
    {"/signalr/ping", handle_signalr_ping},           {"/signalr/abort", handle_signalr_abort},
};

// Polls bring their last cursor in a small form. A larger body is not read: any website may send it.
constexpr std::size_t IGNORED_BODY_LIMIT = 4 << 10;

Route ignoring_body(const char* path, Method method, HttpHandler handler) {
  return {path, method, std::move(handler), IGNORED_BODY_LIMIT, OversizedBody::handed_over};
}

}  // namespace

ListenerRules hub_rules(const HubDialect& dialect, HubHandler handler, HubTimes times) {
  const auto hub = std::make_shared<HubState>(dialect, std::move(handler), times);
  ListenerRules rules{.host = HostRule{.refusal = wrong_host_response()}, .not_found = not_found_response()};
  for (const HubRoute& route : ROUTES) {
    const HttpHandler bound = std::bind_front(route.handler, hub);
    if (route.reads_body)
      rules.routes.push_back({route.path, Method::post, bound});
    else
      for (const Method method : {Method::get, Method::post})
        rules.routes.push_back(ignoring_body(route.path, method, bound));
    rules.routes.push_back(ignoring_body(route.path, Method::options, handle_signalr_preflight));
  }
  return rules;
}

}  // namespace vezuz_izev::minvoice
