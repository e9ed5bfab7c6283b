#include "integrations/minvoice/hub/session.hpp"

#include "foundation/encoding.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::uint16_t GOING_AWAY = 1001;

std::string error_frame(std::string_view message) {
  return write_json(JsonObject{{"E", message}});
}

// The socket's only writer, so an acknowledgement always leaves before its answer. Every step gives false
// when the session is over.
class Session {
 public:
  Session(asio::any_io_executor executor, HubPage page, WebSocket socket)
      : executor_(std::move(executor)),
        page_(std::move(page)),
        visit_(executor_, page_.connection),
        socket_(std::move(socket)) {}

  Task<> run(SessionStart start) {
    HubState& hub = *page_.hub;
    bool goes_on = co_await send(start == SessionStart::fresh ? hub.init_message() : hub.resume_message());
    set_keep_alive();
    while (goes_on) goes_on = co_await serve_next();
  }

 private:
  Task<bool> serve_next() {
    // A write to a page that has left may well succeed. What it sent before it left is still served.
    if (socket_.peer_gone()->fired()) co_return co_await answer_frame();
    if (auto message = page_.connection->take_hub_message()) co_return co_await deliver(std::move(*message));

    const auto wake = page_.connection->wake();
    const std::size_t first =
        co_await first_of(keep_alive_->passed(), socket_.arrival(), *wake, visit_.recalled());
    if (first == 0) {
      set_keep_alive();
      co_return co_await send("{}");
    }
    if (first == 1) co_return co_await answer_frame();
    if (first == 3) {
      co_await socket_.close(GOING_AWAY, "");
      co_return false;
    }
    auto message = page_.connection->answer_wake().message;
    co_return !message || co_await deliver(std::move(*message));
  }

  Task<bool> answer_frame() {
    auto frame = co_await socket_.receive();
    if (!frame) co_return false;
    if (!frame->is_text) co_return co_await send(error_frame("D-Erazado SignalR accepts text frames only"));
    SecretText text = take_secret(std::move(frame->data));
    auto room = page_.hub->room_for_call(text.size());
    if (!room) co_return co_await send(error_frame(room.error().message));
    auto invocation = co_await run_blocking(
        [text = std::move(text)] mutable { return parse_hub_invocation(std::move(text)); });
    if (!invocation) co_return co_await send(error_frame(invocation.error().message));

    std::string acknowledgement = hub_ack(invocation->invocation_id);
    start_dispatch(executor_, page_, std::move(*invocation), std::move(*room));
    co_return co_await send(std::move(acknowledgement));
  }

  Task<bool> deliver(std::string message) {
    const bool is_sent = co_await send(message);
    if (!is_sent) page_.connection->put_back(std::move(message));
    co_return is_sent;
  }

  Task<bool> send(std::string text) { co_return (co_await socket_.send(std::move(text))).has_value(); }

  void set_keep_alive() { keep_alive_.emplace(executor_, page_.hub->times.keep_alive); }

  const asio::any_io_executor executor_;
  const HubPage page_;
  const HubConnection::Visit visit_;
  WebSocket socket_;
  std::optional<Deadline> keep_alive_;
};

}  // namespace

Task<> run_minvoice_ws_session(HubPage page, SessionStart start, WebSocket socket) {
  if (start == SessionStart::resumed) page.numbering = new_uuid();
  const auto executor = co_await asio::this_coro::executor;
  Session session(executor, std::move(page), std::move(socket));
  co_await session.run(start);
}

}  // namespace vezuz_izev::minvoice
