#include "net/websocket.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/beast/websocket/stream.hpp>

#include "net/message_budget.hpp"
#include "net/steps.hpp"
#include "net/upgrade.hpp"
#include "net/wiping.hpp"

namespace vezuz_izev {

namespace beast = boost::beast;
namespace websocket = beast::websocket;

// What Beast reads from and writes to. The server's answer to the opening handshake is ours and was sent;
// Beast, which insists on writing its own, does so here and nobody gets it.
class WebSocketBytes {
 public:
  using executor_type = ByteStream::executor_type;

  explicit WebSocketBytes(std::shared_ptr<ByteStream> bytes) : bytes_(std::move(bytes)) {}
  executor_type get_executor() const { return bytes_->get_executor(); }

  // Beast's own buffer still holds the last message, and can be reached only when it is offered for the next.
  template <class Buffers, class Token>
  auto async_read_some(const Buffers& buffers, Token&& token) {
    for (const asio::mutable_buffer room : beast::buffers_range_ref(buffers)) wipe_buffer(room);
    return bytes_->async_read_some(buffers, std::forward<Token>(token));
  }
  template <class Buffers, class Token>
  auto async_write_some(const Buffers& buffers, Token&& token) {
    return bytes_->async_write_some(buffers, std::forward<Token>(token));
  }

  template <class Buffers>
  std::size_t write_some(const Buffers& buffers, error_code&) {
    return asio::buffer_size(buffers);
  }
  template <class Buffers>
  std::size_t write_some(const Buffers& buffers) {
    return asio::buffer_size(buffers);
  }
  template <class Buffers>
  std::size_t read_some(const Buffers&, error_code& error) {
    error = asio::error::eof;
    return 0;
  }
  template <class Buffers>
  std::size_t read_some(const Buffers&) {
    return 0;
  }

  // The stream says goodbye itself, when the session lets go of it.
  friend void beast_close_socket(WebSocketBytes& bytes) { bytes.bytes_->close(); }
  friend void teardown(beast::role_type, WebSocketBytes&, error_code& error) { error = {}; }
  template <class Handler>
  friend void async_teardown(beast::role_type, WebSocketBytes& bytes, Handler&& handler) {
    asio::post(bytes.get_executor(), beast::bind_front_handler(std::forward<Handler>(handler), error_code()));
  }

 private:
  std::shared_ptr<ByteStream> bytes_;
};

namespace {

struct Incoming {
  std::unique_ptr<MessageClaim> claim;
  WebSocketMessage message;
};

struct Outgoing {
  enum class Kind { text, binary, ping, close } kind;
  std::string data;
  std::uint16_t code = 0;
  OneShot<Result<>>::Sender written;
};

constexpr auto PATIENCE = std::chrono::seconds(2);

// Messages that a busy session has not asked for yet: enough to come to the end of any honest page, and so
// few that thousands of others do not fill the memory with them.
constexpr std::size_t MOST_AHEAD = 8;

std::unexpected<ServiceError> ended() {
  return failure("connection_ended", "connection is closed");
}

ServiceError end_of(error_code error) {
  if (error == websocket::error::closed) return service_error("peer_closed", "closed by the peer");
  if (error == asio::error::eof || error == asio::error::connection_reset ||
      error == asio::error::operation_aborted)
    return service_error("connection_ended", error.message());
  return service_error("connection_failed", error.message());
}

}  // namespace

struct WebSocket::State {
  State(std::shared_ptr<ByteStream> stream, std::size_t message_limit)
      : bytes(std::move(stream)), socket(bytes), patience(bytes->get_executor()) {
    socket.read_message_max(message_limit);
    socket.auto_fragment(false);
    socket.write_buffer_bytes(64 << 10);
    socket.control_callback([this](websocket::frame_type, beast::string_view) { ++signs_of_life; });
  }

  std::shared_ptr<ByteStream> bytes;
  websocket::stream<WebSocketBytes, false> socket;
  const std::shared_ptr<Peer> peer = std::make_shared<Peer>(bytes);
  Channel<Incoming> inbox{MOST_AHEAD};
  std::unique_ptr<MessageClaim>
      in_hand;  // of the message that the session received last; the session's alone
  Channel<Outgoing> outbox{1};
  std::optional<ServiceError> end;  // set before the inbox is closed
  const std::shared_ptr<CancellationSignal> peer_gone = std::make_shared<CancellationSignal>();
  std::atomic<std::size_t> signs_of_life = 0;
  asio::steady_timer patience;
};

namespace {

using State = std::shared_ptr<WebSocket::State>;

constexpr std::size_t PIECE = 64 << 10;
constexpr std::size_t TRUSTED_PIECE = 2 << 20;  // few turns on the workers, however many strangers want one

// Takes memory as it fills, not as a frame announces its length: thousands could announce the longest.
Task<error_code> read_one(WebSocket::State& state, Incoming& incoming) {
  auto& socket = state.socket;
  std::string& data = incoming.message.data;
  std::size_t size = 0;
  do {
    const std::size_t expected = socket.read_size_hint();
    reserve_wiping(data, size + expected);  // only addresses
    data.resize(size + std::min(expected, is_trusted(state.bytes->get_executor()) ? TRUSTED_PIECE : PIECE));
    const auto room = asio::buffer(data) + size;
    const auto [error, came] = co_await socket.async_read_some(room, asio::as_tuple(asio::use_awaitable));
    if (error) co_return error;
    ++state.signs_of_life;  // a long message on a slow line is no silence
    const std::string_view text(data.data() + size, socket.got_text() ? came : 0);
    const bool has_room = co_await incoming.claim->add(came, text);
    if (!has_room) co_return asio::error::no_buffer_space;
    size += came;
  } while (!socket.is_message_done());
  data.resize(size);
  co_return error_code();
}

void drop_messages(WebSocket::State& state) {
  while (state.inbox.take()) continue;
}

void end_reading(WebSocket::State& state, error_code error) {
  if (!state.inbox.closed()) state.end = end_of(error);
  state.inbox.close();
  state.peer_gone->fire();
}

// With the messages that a busy session has not asked for yet.
void drop_connection(WebSocket::State& state) {
  end_reading(state, asio::error::no_buffer_space);
  drop_messages(state);
  state.bytes->close();
}

Task<Result<Incoming>> next_message(State state) {
  auto incoming = co_await state->inbox.receive();
  if (!incoming) co_return state->end ? std::unexpected(*state->end) : ended();
  co_return std::move(*incoming);
}

Task<> read_messages(State state) {
  bool wanted = true;
  while (wanted) {
    Incoming incoming{.claim = std::make_unique<MessageClaim>(state->peer)};
    const error_code error = co_await read_one(*state, incoming);
    if (error) co_return end_reading(*state, error);
    incoming.claim->finish();
    incoming.message.is_text = state->socket.got_text();
    wanted = co_await state->inbox.send(std::move(incoming));
  }
}

Task<error_code> write_one(websocket::stream<WebSocketBytes, false>& socket, const Outgoing& outgoing) {
  const auto as_tuple = asio::as_tuple(asio::use_awaitable);
  if (outgoing.kind == Outgoing::Kind::close) {
    const websocket::close_reason reason(websocket::close_code(outgoing.code), outgoing.data);
    const auto [error] = co_await socket.async_close(reason, as_tuple);
    co_return error;
  }
  if (outgoing.kind == Outgoing::Kind::ping) {
    const websocket::ping_data payload(outgoing.data);
    const auto [error] = co_await socket.async_ping(payload, as_tuple);
    co_return error;
  }
  socket.text(outgoing.kind == Outgoing::Kind::text);
  const auto [error, size] = co_await socket.async_write(asio::buffer(outgoing.data), as_tuple);
  co_return error;
}

Task<> write_messages(State state) {
  while (auto outgoing = co_await state->outbox.receive()) {
    const Writing writing(state->peer, state->bytes->get_executor(), outgoing->data.size());
    const error_code error = co_await write_one(state->socket, *outgoing);
    Result<> written;
    if (error) written = std::unexpected(end_of(error));
    outgoing->written.send(std::move(written));
  }
  state->patience.cancel();
  co_await state->bytes->finish();
}

WebSocket start(State state) {
  const auto executor = state->bytes->get_executor();
  state->peer->drop = [executor, weak = std::weak_ptr(state)] {
    asio::post(executor, [weak] {
      if (const auto open = weak.lock()) drop_connection(*open);
    });
  };
  spawn(executor, read_messages(state));
  spawn(executor, write_messages(state));
  return WebSocket(std::move(state));
}

Task<Result<>> hand_over(State state, Outgoing outgoing) {
  auto [sender, receiver] = OneShot<Result<>>::make();
  outgoing.written = std::move(sender);
  const bool taken = co_await state->outbox.send(std::move(outgoing));
  if (!taken) co_return ended();
  const auto written = co_await receiver.receive();
  if (!written) co_return ended();
  co_return *written;
}

}  // namespace

// The writer ends when it has written what is left, or when that takes too long.
WebSocket::~WebSocket() {
  if (!state_) return;
  state_->in_hand = nullptr;
  state_->inbox.close();
  drop_messages(*state_);
  state_->outbox.close();
  asio::dispatch(state_->bytes->get_executor(), [state = state_] {
    state->patience.expires_after(PATIENCE);
    state->patience.async_wait([state](error_code cancelled) {
      if (!cancelled) state->bytes->close();
    });
  });
}

Task<Result<WebSocketMessage>> WebSocket::receive() {
  const auto state = state_;
  state->in_hand = nullptr;
  auto incoming = co_await next_message(state);
  if (!incoming) co_return pass_on(incoming);
  state->in_hand = std::move(incoming->claim);
  co_return std::move(incoming->message);
}

Event& WebSocket::arrival() {
  state_->in_hand = nullptr;
  return state_->inbox.ready();
}

void WebSocket::let_pings_through() {
  state_->socket.auto_fragment(true);
}

Task<Result<>> WebSocket::send(std::string text) {
  Outgoing outgoing{.kind = Outgoing::Kind::text, .data = std::move(text)};
  return hand_over(state_, std::move(outgoing));
}

Task<Result<>> WebSocket::send(WebSocketMessage message) {
  Outgoing outgoing{.kind = message.is_text ? Outgoing::Kind::text : Outgoing::Kind::binary,
                    .data = std::move(message.data)};
  return hand_over(state_, std::move(outgoing));
}

Task<Result<>> WebSocket::ping(std::string payload) {
  Outgoing outgoing{.kind = Outgoing::Kind::ping, .data = std::move(payload)};
  return hand_over(state_, std::move(outgoing));
}

Task<> WebSocket::close(std::uint16_t code, std::string reason) {
  Outgoing outgoing{.kind = Outgoing::Kind::close, .data = std::move(reason), .code = code};
  co_await with_limit(PATIENCE, hand_over(state_, std::move(outgoing)));
}

const std::shared_ptr<CancellationSignal>& WebSocket::peer_gone() const {
  return state_->peer_gone;
}

std::size_t WebSocket::signs_of_life() const {
  return state_->signs_of_life;
}

bool WebSocket::peer_has_taken_all() const {
  return state_->bytes->peer_has_taken_all();
}

WebSocket open_accepted(std::shared_ptr<ByteStream> bytes, std::size_t message_limit) {
  beast::http::request<beast::http::empty_body> handshake(beast::http::verb::get, "/", 11);
  handshake.set("host", "localhost");
  handshake.set("connection", "upgrade");
  handshake.set("upgrade", "websocket");
  handshake.set("sec-websocket-key", "AAAAAAAAAAAAAAAAAAAAAA==");
  handshake.set("sec-websocket-version", "13");
  const auto state = std::make_shared<WebSocket::State>(std::move(bytes), message_limit);
  state->socket.accept(handshake);
  return start(state);
}

namespace {

Task<Result<WebSocket>> greet(std::shared_ptr<ByteStream> bytes, std::string host, std::string target,
                              std::size_t message_limit, HttpHeaders headers) {
  const auto state = std::make_shared<WebSocket::State>(std::move(bytes), message_limit);
  auto add_headers = [headers = std::move(headers)](beast::websocket::request_type& request) {
    for (const auto& [name, value] : headers) request.insert(name, value);
  };
  state->socket.set_option(beast::websocket::stream_base::decorator(std::move(add_headers)));
  const auto [error] =
      co_await state->socket.async_handshake(host, target, asio::as_tuple(asio::use_awaitable));
  if (error) co_return failure("websocket_failed", error.message());
  co_return start(state);
}

}  // namespace

Task<Result<WebSocket>> open_websocket(TcpConnection connection, std::string host, std::string target,
                                       Milliseconds limit, std::size_t message_limit, HttpHeaders headers) {
  auto step =
      greet(connection.stream(), std::move(host), std::move(target), message_limit, std::move(headers));
  co_return co_await within(limit, connection.stream(), std::move(step));
}

// ---- Waiting for the user

// Not by `arrival` and `receive`: the session still holds the message that it is working on.
Task<bool> answer_until_end(WebSocket& socket, const MessageAnswer& answer, TaskHandle operation) {
  bool connected = true;
  while (connected && co_await first_of(socket.state()->inbox.ready(), operation.finished()) == 0) {
    auto incoming = co_await next_message(socket.state());
    connected = incoming.has_value();
    if (!connected) break;
    const std::shared_ptr<const void> claim = std::move(incoming->claim);
    incoming->message.claim = claim;
    connected = co_await answer(std::move(incoming->message));
  }
  if (!connected) co_await operation.stop(*socket.peer_gone(), PATIENCE);
  co_return connected;
}

}  // namespace vezuz_izev
