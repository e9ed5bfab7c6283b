#include "dialect/session.hpp"

namespace vezuz_izev {
namespace {

Task<> run_session(WebSocket socket, std::shared_ptr<const Dialect> dialect, Caller caller) {
  caller.cancellation = socket.peer_gone();
  PageSession page(std::move(socket), std::move(dialect), std::move(caller));
  co_await page.run();
}

Task<HttpResponse> upgrade(std::shared_ptr<SigningService> service, std::shared_ptr<const Dialect> dialect,
                           HttpRequest request) {
  if (auto refusal = refuse_handshake(request)) co_return *std::move(refusal);
  auto origin = dialect->admit(request);
  if (!origin) co_return std::move(origin.error());
  const Caller caller{.service = std::move(service), .origin = std::move(*origin)};
  auto session = [dialect, caller](WebSocket socket) {
    return run_session(std::move(socket), dialect, caller);
  };
  co_return accept_websocket(request, std::move(session), dialect->message_limit, dialect->handshake_headers);
}

}  // namespace

Route plug_in_route(std::shared_ptr<SigningService> service, Dialect dialect) {
  const auto shared = std::make_shared<const Dialect>(std::move(dialect));
  return {shared->path, Method::get, std::bind_front(upgrade, std::move(service), shared)};
}

Caller PageSession::caller(std::string client_request_id, std::optional<std::string> description,
                           std::optional<std::string> preferred_token_id) const {
  Caller caller = caller_;
  caller.client_request_id = std::move(client_request_id);
  caller.description = std::move(description);
  caller.preferred_token_id = std::move(preferred_token_id);
  return caller;
}

Task<> PageSession::run() {
  while (auto frame = co_await next_frame()) {
    Reply reply;
    if (frame->is_text)
      reply = co_await dialect_->answer(*this, std::move(frame->data));
    else
      reply = apply(dialect_->binary_frame, *frame);
    if (has_left() || !co_await send(std::move(reply))) break;
  }
}

Task<Result<WebSocketMessage>> PageSession::next_frame() {
  if (kept_.empty()) co_return co_await socket_.receive();
  WebSocketMessage message = std::move(kept_.front());
  kept_.pop_front();
  co_return message;
}

Task<bool> PageSession::answer_by_rule(WebSocketMessage message) {
  return send(apply(message.is_text ? dialect_->text_during_wait : dialect_->binary_during_wait, message));
}

// Left in the connection they would fall under the next request's rules.
Task<bool> PageSession::keep(WebSocketMessage message) {
  kept_.push_back(std::move(message));
  co_return true;
}

Reply PageSession::apply(FrameRule rule, const WebSocketMessage& message) {
  return rule != nullptr ? rule(*this, message.data) : std::nullopt;
}

Task<bool> PageSession::send(Reply reply) {
  if (!reply) co_return true;
  const auto sent = co_await socket_.send(std::move(*reply));
  co_return sent.has_value();
}

}  // namespace vezuz_izev
