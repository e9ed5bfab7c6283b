#include "remote/link.hpp"

#include <fmt/format.h>

#include "remote/wire/proofs.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t LARGE_MESSAGE = 64 << 10;
constexpr std::size_t PING_SIZE = 8;

constexpr char TOO_LARGE_TEXT[] = "remote message vượt giới hạn";
constexpr char TOO_LATE_TEXT[] = "remote message quá thời gian";
constexpr char NOT_TEXT_TEXT[] = "remote protocol chỉ chấp nhận text frame";

Task<std::string> write_message(RemoteMessage message) {
  const bool holds_document =
      std::holds_alternative<SignPdf>(message) || std::holds_alternative<PdfResult>(message);
  auto write = [message = std::move(message)] { return serialize_remote_message(message); };
  if (holds_document) co_return co_await run_blocking(std::move(write));
  co_return write();
}

Task<Result<RemoteMessage>> read_remote_message(std::string text) {
  const std::size_t size = text.size();
  if (size > REMOTE_MESSAGE_MAX_BYTES) co_return failure(SESSION_FAILED, TOO_LARGE_TEXT);
  auto read = [text = std::move(text)] { return deserialize_remote_message(text); };
  auto message = size > LARGE_MESSAGE ? co_await run_blocking(std::move(read)) : read();
  if (!message) co_return failure(SESSION_FAILED, "remote message không hợp lệ");
  co_return std::move(*message);
}

}  // namespace

std::unexpected<ServiceError> step_failure(const ServiceError& error, std::string_view late,
                                           std::string_view failed) {
  return failure(LINK_LOST,
                 error.code == "timed_out" ? std::string(late) : fmt::format("{}{}", failed, error.message));
}

Task<Result<>> Link::send(RemoteMessage message) {
  std::string text = co_await write_message(std::move(message));
  if (text.size() > REMOTE_MESSAGE_MAX_BYTES) co_return failure(MESSAGE_TOO_LARGE, TOO_LARGE_TEXT);

  co_return co_await written(socket_.send(std::move(text)), "không gửi được remote message: ");
}

Task<Result<>> Link::written(Task<Result<>> writing, std::string_view failed) {
  auto watcher = [this](TaskHandle running) { return wait_while_heard(running); };
  const auto written = co_await run_watched<Result<>>(std::move(writing), watcher);
  if (written && *written) co_return Result<>{};
  co_return failure(LINK_LOST,
                    fmt::format("{}{}", failed, written ? written->error().message : TOO_LATE_TEXT));
}

Task<bool> Link::wait_while_heard(TaskHandle writing) {
  const auto executor = co_await asio::this_coro::executor;
  while (!peer_is_silent()) {
    Deadline next_look(executor, limits_.look_around);
    if (co_await first_of(writing.finished(), next_look.passed()) == 0) co_return true;
  }
  co_return false;
}

Task<Result<RemoteMessage>> Link::receive(Milliseconds limit) {
  Deadline deadline(co_await asio::this_coro::executor, limit);
  if (co_await first_of(arrival(), deadline.passed()) == 1) co_return failure(LINK_LOST, TOO_LATE_TEXT);

  auto frame = co_await socket_.receive();
  if (frame && frame->is_text) co_return co_await read_remote_message(std::move(frame->data));
  if (frame || frame.error().code == "peer_closed") co_return failure(LINK_LOST, NOT_TEXT_TEXT);
  if (frame.error().code == "connection_ended") co_return failure(LINK_LOST, "WebSocket đã đóng");
  co_return failure(LINK_LOST, "WebSocket bị lỗi: " + frame.error().message);
}

Task<Result<RemoteMessage>> Link::take_arrival() {
  auto frame = co_await socket_.receive();
  if (!frame && frame.error().code == "connection_failed")
    co_return failure(LINK_LOST, fmt::format("{}{}", peer_.broken, frame.error().message));
  if (!frame) co_return failure(LINK_LOST, std::string(peer_.closed));
  if (!frame->is_text) co_return failure(SESSION_FAILED, "remote protocol không chấp nhận binary frame");
  co_return co_await read_remote_message(std::move(frame->data));
}

Task<Result<>> Link::heartbeat() {
  if (peer_is_silent()) co_return failure(LINK_LOST, std::string(peer_.silent));
  const SteadyTime now = limits_.clock();
  if (now < next_ping_) co_return Result<>{};
  next_ping_ = now + limits_.heartbeat;
  co_return co_await written(socket_.ping(random_base64url(PING_SIZE)), "không gửi được heartbeat: ");
}

void Link::expect_silence(std::chrono::seconds duration) {
  last_heard();
  expected_silence_ = duration;
}

SteadyTime Link::last_heard() {
  const std::size_t signs_of_life = socket_.signs_of_life();
  if (std::exchange(signs_of_life_, signs_of_life) != signs_of_life) {
    last_heard_ = limits_.clock();
    expected_silence_ = {};
  }
  return last_heard_;
}

bool Link::peer_is_silent() {
  const SteadyTime heard = last_heard();
  return limits_.clock() - heard >= std::max<std::chrono::nanoseconds>(limits_.silence, expected_silence_);
}

Task<ServiceError> Link::true_end(ServiceError error) {
  while (error.code == LINK_LOST && arrival().fired()) {
    auto message = co_await take_arrival();
    if (!message) break;
    if (auto* close = std::get_if<Close>(&*message)) error = {SESSION_CLOSED, std::move(close->reason)};
  }
  co_return error;
}

Task<> Link::say_goodbye(std::string reason) {
  co_await end_within(limits_.last_words, close_session(std::move(reason)));
}

// Both may say it at once.
Task<> Link::close_session(std::string reason) {
  if (!co_await send(Close{std::move(reason)})) co_return;
  while (const auto message = co_await take_arrival())
    if (std::holds_alternative<Close>(*message)) co_return;
}

}  // namespace vezuz_izev::remote
