#pragma once

#include "net/server.hpp"
#include "signing/caller.hpp"

// A plug-in's session: read a frame, answer it, and while the person thinks, treat further frames by the
// dialect's rule. A dialect never sees the socket; it turns a request's text into a reply's text:
//
//   Task<Reply> answer(PageSession& page, std::string text) {
//     const auto signature = co_await page.exclusively(sign_digest(page.caller(id), digest));
//     co_return signature ? success_reply(*signature) : error_reply(signature.error());
//   }
namespace vezuz_izev {

class PageSession;

using Reply = std::optional<std::string>;  // one text frame, or silence

// The canonical origin that the session speaks for, or the answer that turns the handshake away.
using Admission = std::expected<std::string, HttpResponse>;

// What a frame that is no request gets. Without a rule it is dropped in silence.
using FrameRule = Reply (*)(PageSession& page, std::string_view frame);

struct Dialect {
  std::string path;
  std::size_t message_limit = DEFAULT_MESSAGE_LIMIT;  // a longer message ends the session
  Admission (*admit)(const HttpRequest& request);     // asked only about a well-formed handshake
  HttpHeaders handshake_headers;                      // added to the answer that accepts it

  // One request at a time. The reply is dropped when the page has left meanwhile.
  std::function<Task<Reply>(PageSession& page, std::string text)> answer;

  FrameRule binary_frame = nullptr;  // between requests
  FrameRule text_during_wait = nullptr;
  FrameRule binary_during_wait = nullptr;
};

// The WebSocket route that serves the dialect.
Route plug_in_route(std::shared_ptr<SigningService> service, Dialect dialect);

// One connected page, as a request's handler sees it.
class PageSession {
 public:
  PageSession(WebSocket socket, std::shared_ptr<const Dialect> dialect, Caller caller)
      : socket_(std::move(socket)), dialect_(std::move(dialect)), caller_(std::move(caller)) {}

  SigningService& service() const { return *caller_.service; }
  const std::string& origin() const { return caller_.origin; }

  // Fires when the page leaves; the session then ends.
  CancellationSignal& cancellation() const { return *caller_.cancellation; }
  bool has_left() const { return cancellation().fired(); }

  // This page, as the signing flows want it. They end when it leaves.
  Caller caller(std::string client_request_id, std::optional<std::string> description = std::nullopt,
                std::optional<std::string> preferred_token_id = std::nullopt) const;

  // Waits for an operation while further frames are treated by the dialect's rules, and are lost. When the
  // page leaves, the operation has two seconds to end, and the result is `website_disconnected_error`
  // whatever it gave. Once the page has left, no operation is begun. Waits do not nest.
  template <class T>
  Task<Result<T>> exclusively(Task<Result<T>> operation) {
    return wait_for(std::move(operation), &PageSession::answer_by_rule);
  }

  // The same, but further frames wait for their turn, and no later request's rules touch them.
  template <class T>
  Task<Result<T>> keeping_frames(Task<Result<T>> operation) {
    return wait_for(std::move(operation), &PageSession::keep);
  }

  std::string running_command;  // the handler's own note, for frame rules that name the running request

  Task<> run();  // the loop

 private:
  using Meanwhile = Task<bool> (PageSession::*)(WebSocketMessage);

  template <class T>
  Task<Result<T>> wait_for(Task<Result<T>> operation, Meanwhile meanwhile) {
    if (!has_left()) {
      auto result =
          co_await run_while_connected(socket_, std::move(operation), std::bind_front(meanwhile, this));
      if (result) co_return std::move(*result);
    }
    co_return std::unexpected(website_disconnected_error());
  }

  Task<bool> answer_by_rule(WebSocketMessage message);
  Task<bool> keep(WebSocketMessage message);
  Task<Result<WebSocketMessage>> next_frame();
  Reply apply(FrameRule rule, const WebSocketMessage& message);
  Task<bool> send(Reply reply);

  WebSocket socket_;
  std::shared_ptr<const Dialect> dialect_;
  Caller caller_;
  std::deque<WebSocketMessage> kept_;
};

}  // namespace vezuz_izev
