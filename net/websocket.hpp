#pragma once

#include "foundation/result.hpp"
#include "net/connection.hpp"

namespace vezuz_izev {

constexpr std::size_t DEFAULT_MESSAGE_LIMIT = 16 << 20;

struct WebSocketMessage {
  std::string data;
  bool is_text = true;
  std::shared_ptr<const void>
      claim;  // one that arrives during a wait counts against the budget while it is kept
};

// An open WebSocket of either role. It is read all the time, so that pings are answered and a peer that
// leaves is noticed while its session is busy, unless more than a few messages wait. Letting go of it drops
// the connection, without a Close frame but after all that was sent. One task receives at a time; any may
// send.
class WebSocket {
 public:
  // The next message. Then the end: "peer_closed" (a Close frame), "connection_ended", or "connection_failed"
  // with the reason (a message above the limit or text that is not UTF-8 among them).
  // It counts against the memory that all connections share (`message_budget.hpp`) until the next `receive`
  // or `arrival`: a session that goes on to listen is taken to have let go of it.
  Task<Result<WebSocketMessage>> receive();

  // For `first_of`: fired while `receive` would return at once.
  Event& arrival();

  // From now on a long message goes out in several frames, between which the peer's pings are answered. Until
  // then nothing is heard while it is on its way. A ping of our own always waits until it is out.
  void let_pings_through();

  // One frame, whatever its length; done when it is written.
  Task<Result<>> send(std::string text);
  Task<Result<>> send(WebSocketMessage message);
  Task<Result<>> ping(std::string payload);

  // Sends a Close frame. Then let go of the socket.
  Task<> close(std::uint16_t code, std::string reason);

  const std::shared_ptr<CancellationSignal>& peer_gone() const;
  std::size_t signs_of_life() const;  // grows with any frame, pings and pongs too, and within long ones
  bool peer_has_taken_all() const;    // its machine has; the program may read nothing for now

  struct State;
  explicit WebSocket(std::shared_ptr<State> state) : state_(std::move(state)) {}
  const std::shared_ptr<State>& state() const { return state_; }
  WebSocket(WebSocket&&) = default;
  WebSocket& operator=(WebSocket&& other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~WebSocket();

 private:
  std::shared_ptr<State> state_;
};

// ---- In a handler of the HTTP server

using WebSocketSession = std::function<Task<>(WebSocket)>;

// Pages see which check of the opening handshake fails first, and the dialects differ in the last two.
enum class HandshakeOrder { key_before_version, version_before_key };

// The answer to a request that is no opening handshake, or none when it is one.
std::optional<HttpResponse> refuse_handshake(const HttpRequest& request,
                                             HandshakeOrder order = HandshakeOrder::key_before_version);

// Answers a good handshake. `session` then runs as a task of its own, which outlives the server's stop; it
// ends with its connection, or with the runtime. `headers` are added to the answer.
HttpResponse accept_websocket(const HttpRequest& request, WebSocketSession session,
                              std::size_t message_limit = DEFAULT_MESSAGE_LIMIT, HttpHeaders headers = {});

// ---- On a connection of one's own

// As the server: takes an opening handshake for any path.
Task<Result<WebSocket>> accept_websocket(TcpConnection connection, Milliseconds limit,
                                         std::size_t message_limit = DEFAULT_MESSAGE_LIMIT);

// As the client: `host` is the Host header, `target` the path and query, both as they stand in the URL.
// `headers` are added to the request.
Task<Result<WebSocket>> open_websocket(TcpConnection connection, std::string host, std::string target,
                                       Milliseconds limit, std::size_t message_limit = DEFAULT_MESSAGE_LIMIT,
                                       HttpHeaders headers = {});

// ---- Waiting for the user while the page is still there

using MessageAnswer = std::function<Task<bool>(WebSocketMessage)>;

// True when the operation ended by itself while the peer was there.
Task<bool> answer_until_end(WebSocket& socket, const MessageAnswer& answer, TaskHandle operation);

// Runs `operation` and meanwhile hands what arrives to `answer`, which says whether its reply could be sent.
// An arrival is served before the operation's end. When the peer has gone, `peer_gone` fires, the
// operation has two seconds to end by itself and is cancelled; the result is then none, whatever the
// operation returned.
template <class T>
Task<std::optional<T>> run_while_connected(WebSocket& socket, Task<T> operation, MessageAnswer answer) {
  auto watcher = [&](TaskHandle running) { return answer_until_end(socket, answer, std::move(running)); };
  co_return co_await run_watched<T>(std::move(operation), watcher);
}

}  // namespace vezuz_izev
