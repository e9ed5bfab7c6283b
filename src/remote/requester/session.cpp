#include "remote/requester/session.hpp"

#include <fmt/format.h>

#include "remote/requester/listed_tokens.hpp"
#include "remote/requester/temporary_pin.hpp"
#include "remote/share_lifetime.hpp"
#include "remote/wire/proofs.hpp"

namespace vezuz_izev::remote {
namespace {

std::unexpected<ServiceError> out_of_turn() {
  return failure(SESSION_FAILED, "holder gửi message không đúng trạng thái phiên");
}

// A request is first put to the person and then pending with the holder, and there is one at a time. The
// link is served throughout, and may be lost and come back at either stage. The holder may have taken what
// was pending then, so it stays pending until the holder is back, even when nobody waits for it any more.
class RequesterSession {
 public:
  RequesterSession(RemoteSharingState& state, ShareStopSignal stop, const IssuedShare& share,
                   RequesterGrant grant, Link link)
      : state_(state),
        stop_(std::move(stop)),
        share_(share),
        grant_(std::move(grant)),
        link_(std::move(link)) {}

  Task<std::string> run() {
    const Ending ending = co_await run_for_the_life_of_a_share(state_, serve_and_resume(), *stop_,
                                                               {grant_.clock, grant_.accepted.expires_at});
    if (ending == Ending::expired && link_end_.code == LINK_LOST)
      co_return fmt::format("{}; {}", link_end_.message, "phiên token từ xa đã hết hạn khi chờ kết nối lại");
    if (ending == Ending::expired) {
      const auto expired = failure("remote_grant_expired", "phiên token từ xa đã hết hạn");
      if (asking_) asking_->request.reply.send(expired);
      if (pending_) pending_->reply.send(expired);
      link_end_ = {SESSION_FAILED, SHARE_EXPIRED_TEXT};
    }
    if (ending == Ending::stopped) link_end_ = {SESSION_FAILED, SHARE_ENDED_TEXT};

    // Websites need not wait until the holder has heard it.
    asking_.reset();
    pending_.reset();
    tokens_.withdraw();
    if (link_ && link_end_.code == SESSION_FAILED) co_await link_->say_goodbye(link_end_.message);
    co_return link_end_.message;
  }

 private:
  struct Asking {
    RemoteSignRequest request;
    TemporaryPinDialog dialog;
  };

  Task<> serve_and_resume() {
    const std::string& name = share_.request.requester_name;
    while (true) {
      state_.active_share.report(stop_, share_event::Connected{name});
      link_end_ = co_await sign_through_remote_session();
      if (link_end_.code != LINK_LOST) co_return;

      const SteadyTime last_heard = link_->last_heard();
      if (!holder_may_be_signing()) lose_link();
      state_.active_share.report(stop_, share_event::Reconnecting{name});
      co_await run_beside(answer_while_reconnecting(last_heard + state_.limits.absence),
                          [this](TaskHandle) { return await_holder(); });
      link_end_ = {};
    }
  }

  Task<ServiceError> sign_through_remote_session() {
    const auto executor = co_await asio::this_coro::executor;
    std::optional<Deadline> next_look;
    trust(executor);  // the peer has proven itself
    Result<> step;
    if (pending_ && !is_sent_) step = co_await send_pending();
    while (step) {
      if (!next_look) next_look.emplace(executor, state_.limits.look_around);
      Event& work = asking_ ? asking_->dialog.closed() : tokens_.requests().ready();
      switch (co_await first_of(next_look->passed(), link_->arrival(), work)) {
        case 0:
          next_look.reset();
          step = co_await link_->heartbeat();
          break;
        case 1:
          step = co_await serve_arrival();
          break;
        default:
          step = co_await (asking_ ? send_if_approved() : put_to_the_person());
      }
    }
    co_return co_await link_->true_end(std::move(step.error()));
  }

  // ---- A request's way out

  Task<Result<>> put_to_the_person() {
    RemoteSignRequest request = *tokens_.requests().take();
    if (request.caller_has_gone()) co_return Result<>{};
    if (pending_) {
      request.reply.send(failure("remote_busy", "phiên token từ xa đang chờ kết quả của yêu cầu trước"));
      co_return Result<>{};
    }

    const UnixSeconds until = unix_seconds(grant_.clock()) + grant_.holder_clock_lead + BUSY_SECONDS;
    if (auto sent = co_await link_->send(RequesterBusy{session_id(), until}); !sent) co_return pass_on(sent);
    TemporaryPinDialog dialog(co_await asio::this_coro::executor, state_.service, request);
    asking_.emplace(std::move(request), std::move(dialog));
    co_return Result<>{};
  }

  Task<Result<>> send_if_approved() {
    take_verdict();
    if (!pending_) co_return Result<>{};
    co_return co_await send_pending();
  }

  void take_verdict() {
    auto verdict = asking_->dialog.verdict(share_.temporary_pin);
    if (verdict)
      pending_ = std::move(asking_->request);
    else
      asking_->request.reply.send(pass_on(verdict));
    asking_.reset();
  }

  // Also after a resume. A holder that had taken the operation knows it again under its new number, and
  // repeats its answer.
  Task<Result<>> send_pending() {
    if (pending_->caller_has_gone()) {
      pending_.reset();
      co_return Result<>{};
    }
    auto sent = co_await link_->send(
        std::visit([this](auto& operation) { return approved(operation); }, pending_->operation));
    is_sent_ = sent.has_value();
    if (sent || sent.error().code != MESSAGE_TOO_LARGE) co_return sent;
    pending_->reply.send(pass_on(sent));
    pending_.reset();
    co_return Result<>{};
  }

  RemoteMessage approved(auto operation) const {
    operation.envelope.session_id = session_id();
    operation.envelope.sequence = sequence_;
    operation.envelope.created_at = unix_seconds(grant_.clock());
    operation.approval_signature_base64url =
        grant_.session_key.sign_transcript(operation_approval_transcript(operation.envelope));
    return operation;
  }

  // ---- What the holder says

  Task<Result<>> serve_arrival() {
    auto message = co_await link_->take_arrival();
    if (!message) co_return pass_on(message);
    auto* snapshot = std::get_if<TokenSnapshot>(&*message);
    if (snapshot && snapshot->session_id == session_id())
      co_return co_await tokens_.take_snapshot(std::move(*snapshot));
    co_return std::visit([this](auto& kind) { return take(kind); }, *message);
  }

  Result<> take(DigestResult& result) {
    if (!answers_pending(result) || pending_->is_pdf())
      return failure(SESSION_FAILED, "holder trả kết quả digest không khớp yêu cầu đang chờ");
    tokens_.set_remote_session_quota(result.remaining_signatures);
    return settle_pending(std::move(result));
  }

  Result<> take(PdfResult& result) {
    if (!answers_pending(result) || !pending_->is_pdf())
      return failure(SESSION_FAILED, "holder trả kết quả PDF không khớp yêu cầu đang chờ");
    tokens_.set_remote_session_quota(result.remaining_signatures);
    return settle_pending(std::move(result));
  }

  Result<> take(Error& error) {
    if (!error.sequence || !error.request_id) return out_of_turn();
    if (!answers_pending(error)) return failure(SESSION_FAILED, "holder trả lỗi không khớp yêu cầu đang chờ");
    return settle_pending(failure(std::move(error.code), std::move(error.message)));
  }

  Result<> take(Close& close) { return failure(SESSION_CLOSED, std::move(close.reason)); }
  Result<> take(auto&) { return out_of_turn(); }

  bool answers_pending(const auto& answer) const {
    return pending_ && answer.sequence == sequence_ && answer.request_id == pending_->envelope().request_id;
  }

  Result<> settle_pending(Result<RemoteMessage> answer) {
    pending_->reply.send(std::move(answer));
    pending_.reset();
    ++sequence_;
    return {};
  }

  // ---- While the holder is silent or gone

  // Some holders read nothing while their token signs, and then go on where they were. When what we have sent
  // has not reached its machine, that one is gone: its old connection might come back to life minutes after
  // the line has, and a new one serves it at once.
  bool holder_may_be_signing() {
    return pending_ && is_sent_ && link_->peer_is_silent() && link_->peer_has_taken_all();
  }

  void lose_link() {
    link_.reset();
    is_sent_ = false;
    tokens_.mark_reconnecting();
  }

  // What is asked for now is refused, and so is at once what the person refuses. What they approve waits for
  // the holder, but not for ever.
  Task<> answer_while_reconnecting(SteadyTime patience_ends) {
    Deadline patience(co_await asio::this_coro::executor, patience_ends - state_.limits.clock());
    Event never;
    while (true) {
      Event& verdict = asking_ ? asking_->dialog.closed() : never;
      Event& too_late = pending_ && !pending_->caller_has_gone() ? patience.passed() : never;
      switch (co_await first_of(tokens_.requests().ready(), verdict, too_late)) {
        case 0:
          tokens_.requests().take()->reply.send(std::unexpected(remote_reconnecting_error()));
          break;
        case 1:
          take_verdict();
          break;
        default:
          pending_->reply.send(std::unexpected(remote_disconnected_error()));
      }
    }
  }

  // Who cannot show that it is this session's holder is dropped in silence.
  Task<> await_holder() {
    trust(co_await asio::this_coro::executor, false);
    const auto newcomers = std::make_shared<Channel<Newcomer>>(1);
    co_await run_beside(hear_newcomers(state_.limits, share_, newcomers),
                        [&](TaskHandle) { return resume_with_holder(*newcomers); });
  }

  Task<> resume_with_holder(Channel<Newcomer>& newcomers) {
    const auto executor = co_await asio::this_coro::executor;
    while (!link_ || link_->peer_is_silent()) {
      if (link_ && state_.limits.clock() - link_->last_heard() >= state_.limits.absence) lose_link();
      Deadline next_look(executor, state_.limits.look_around);
      if (co_await first_of(newcomers.ready(), next_look.passed()) == 1) continue;
      Newcomer newcomer = *newcomers.take();
      const ExpectedSequences sequences{sequence_, pending_ ? sequence_ + 1 : sequence_};
      if (!co_await answer_resume(state_, share_, grant_, sequences, newcomer)) continue;
      sequence_ = newcomer.resume.expected_sequence;
      tokens_.set_remote_session_quota(newcomer.resume.remaining_signatures);
      lose_link();
      link_.emplace(std::move(newcomer.link));
    }
  }

  const std::string& session_id() const { return grant_.accepted.session_id; }

  RemoteSharingState& state_;
  ShareStopSignal stop_;
  const IssuedShare& share_;
  RequesterGrant grant_;
  std::optional<Link> link_;  // none while it is lost
  ServiceError link_end_;     // why the last one ended; empty while there is one

  std::optional<Asking> asking_;
  std::optional<RemoteSignRequest> pending_;
  bool is_sent_ = false;        // what is pending, on this link
  std::uint64_t sequence_ = 1;  // of the pending operation, or else of the next
  ListedTokens tokens_{state_, share_.request, grant_.clock};
};

}  // namespace

Task<std::string> run_requester_session(RemoteSharingState& state, ShareStopSignal stop,
                                        const IssuedShare& share, RequesterGrant grant, Link link) {
  RequesterSession session(state, std::move(stop), share, std::move(grant), std::move(link));
  co_return co_await session.run();
}

}  // namespace vezuz_izev::remote
