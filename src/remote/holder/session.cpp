#include "remote/holder/session.hpp"

#include <fmt/format.h>

#include <random>

#include "remote/holder/operations.hpp"
#include "remote/share_lifetime.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr UnixSeconds LONGEST_BUSY = BUSY_SECONDS + 5;

// By chance, so that holders who lost the same network do not all come back at once.
Milliseconds retry_delay(const ShareLimits& limits, std::uint32_t attempt) {
  const Milliseconds longest =
      std::min(limits.first_retry * (1 << std::min(attempt - 1, 5U)), limits.longest_retry);
  std::random_device chance;
  return Milliseconds(std::uniform_int_distribution<Milliseconds::rep>(0, longest.count())(chance));
}

// Has its row in the window for as long as it lives.
class HolderSession {
 public:
  HolderSession(RemoteSharingState& state, const Invitation& invitation, HolderGrant grant, Link link)
      : state_(state), invitation_(invitation), grant_(std::move(grant)), link_(std::move(link)) {}
  HolderSession(const HolderSession&) = delete;
  HolderSession& operator=(const HolderSession&) = delete;
  ~HolderSession() { state_.board.remove(grant_.session_id); }

  // Gives the closing text.
  Task<std::string> run() {
    ServiceError end;
    const Ending ending = co_await run_for_the_life_of_a_share(state_, serve_and_resume(end), *disconnect_,
                                                               {grant_.clock, grant_.expires_at});
    if (ending == Ending::stopped)
      end = {SESSION_FAILED,
             fmt::format("Máy giữ USB Token đã ngắt kết nối chia sẻ với {}.", requester_name())};
    if (ending == Ending::expired) end = {SESSION_FAILED, SHARE_EXPIRED_TEXT};
    if (link_ && end.code == SESSION_FAILED) co_await link_->say_goodbye(end.message);
    co_return ending == Ending::expired ? SHARE_ENDED_TEXT : std::move(end.message);
  }

 private:
  Task<> serve_and_resume(ServiceError& end) {
    while (true) {
      show();
      state_.board.push_remote_share_event(share_event::Connected{requester_name()});
      end = co_await run_holder_session_loop();
      if (end.code != LINK_LOST) co_return;
      link_.reset();
      co_await reconnect();
    }
  }

  Task<ServiceError> run_holder_session_loop() {
    const auto executor = co_await asio::this_coro::executor;
    std::optional<Deadline> next_look;
    Result<> step = co_await send_snapshot();
    while (step) {
      if (!next_look) next_look.emplace(executor, state_.limits.look_around);
      if (co_await first_of(next_look->passed(), link_->arrival()) == 0) {
        next_look.reset();
        step = co_await look_around();
      } else {
        step = co_await serve_arrival();
      }
    }
    co_return co_await link_->true_end(std::move(step.error()));
  }

  Task<Result<>> look_around() {
    auto heard = co_await link_->heartbeat();
    if (!heard || collect_shareable_tokens(*state_.service) == tokens_) co_return heard;
    co_return co_await send_new_snapshot();
  }

  Task<Result<>> serve_arrival() {
    auto message = co_await link_->take_arrival();
    if (!message) co_return pass_on(message);
    // The clock is looked at only now and then.
    if (unix_seconds(grant_.clock()) >= grant_.expires_at)
      co_return failure(SESSION_FAILED, SHARE_EXPIRED_TEXT);
    if (auto* close = std::get_if<Close>(&*message))
      co_return failure(SESSION_CLOSED, std::move(close->reason));
    if (const auto* busy = std::get_if<RequesterBusy>(&*message)) co_return take(*busy);

    RemoteMessage answer = co_await desk_.handle_remote_operation(std::move(*message));
    const bool is_result = !std::holds_alternative<Error>(answer);
    if (is_result) show();
    auto sent = co_await link_->send(std::move(answer));
    if (is_result && !sent && sent.error().code == MESSAGE_TOO_LARGE)
      sent = co_await link_->send(desk_.withdraw_last_answer(std::move(sent.error())));
    if (!sent || !is_result) co_return sent;
    co_return co_await send_new_snapshot();
  }

  // Ours answers pings while its person is asked; others may not. When this machine has stood still, that
  // time may have passed: then the requester has no more than the usual one.
  Result<> take(const RequesterBusy& busy) {
    const UnixSeconds time = unix_seconds(grant_.clock());
    if (busy.session_id != grant_.session_id || busy.until > time + LONGEST_BUSY)
      return failure(SESSION_FAILED, "requester gửi trạng thái busy không hợp lệ");
    link_->expect_silence(std::chrono::seconds(std::max(busy.until, time) - time));
    return {};
  }

  Task<Result<>> send_new_snapshot() {
    ++revision_;
    tokens_ = collect_shareable_tokens(*state_.service);
    return send_snapshot();
  }

  Task<Result<>> send_snapshot() {
    TokenSnapshot snapshot{grant_.session_id, revision_, grant_.remaining_signatures, grant_.expires_at};
    std::ranges::transform(tokens_, std::back_inserter(snapshot.tokens), token_entry_to_wire);
    return link_->send(std::move(snapshot));
  }

  // Tries until it works; the share's end cancels it.
  Task<> reconnect() {
    for (std::uint32_t attempt = 1; !link_; ++attempt) {
      show(attempt);
      state_.board.push_remote_share_event(share_event::Reconnecting{requester_name(), attempt});
      co_await sleep_for(retry_delay(state_.limits, attempt));
      auto link = co_await connect_requester_wss(state_, invitation_);
      if (link && co_await resume_session(state_, invitation_, grant_, *link))
        link_.emplace(std::move(*link));
    }
  }

  void show(std::optional<std::uint32_t> reconnection_attempt = std::nullopt) {
    state_.board.show({.key = grant_.session_id,
                       .peer_name = requester_name(),
                       .requester_ip = invitation_.host,
                       .origins = grant_.origins,
                       .reconnection_attempt = reconnection_attempt,
                       .expires_at = grant_.expires_at,
                       .max_signatures = invitation_.request.max_signatures,
                       .remaining_signatures = grant_.remaining_signatures},
                      disconnect_, grant_.clock);
  }

  const std::string& requester_name() const { return invitation_.request.requester_name; }

  RemoteSharingState& state_;
  const Invitation& invitation_;
  HolderGrant grant_;
  OperationDesk desk_{state_.service, grant_};
  std::optional<Link> link_;  // none while it is lost
  std::shared_ptr<CancellationSignal> disconnect_ = std::make_shared<CancellationSignal>();

  std::vector<TokenCertificateEntry> tokens_ = collect_shareable_tokens(*state_.service);  // as last told
  std::uint64_t revision_ = 1;
};

}  // namespace

Task<std::string> run_holder_session(RemoteSharingState& state, const Invitation& invitation,
                                     PreparedShare prepared) {
  auto link = co_await connect_requester_wss(state, invitation);
  if (!link) co_return std::move(link.error().message);
  auto grant = co_await establish_session(state, invitation, std::move(prepared), *link);
  if (!grant) co_return std::move(grant.error().message);

  state.used_links.add(invitation.request_hash, invitation.request.invite_expires_at, now(state));
  HolderSession session(state, invitation, std::move(*grant), std::move(*link));
  co_return co_await session.run();
}

}  // namespace vezuz_izev::remote
