#include "remote/requester/handshake.hpp"

#include "foundation/encoding.hpp"
#include "remote/share_lifetime.hpp"
#include "remote/wire/proofs.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr UnixSeconds LARGEST_CLOCK_DIFFERENCE = 5;
constexpr std::size_t MOST_NEWCOMERS = 256;
constexpr std::size_t LONGEST_SESSION_ID = 128;  // it becomes part of every shared token's name

constexpr PeerTexts HOLDER{.closed = "WebSocket holder đã đóng",
                           .broken = "kết nối holder bị lỗi: ",
                           .silent = "holder không phản hồi heartbeat"};

// A holder whose clock is up to half a minute behind passes the challenge, but allows only five seconds in
// what it is told later. It names whole seconds; our own fraction counts, so that five and a half is seen as
// more.
UnixSeconds holder_clock_lead(const HolderChallenge& challenge, UtcTime own_time) {
  const UnixSeconds holder_time = challenge.expires_at - CHALLENGE_SECONDS;
  const auto difference = std::chrono::abs(UtcTime(std::chrono::seconds(holder_time)) - own_time);
  return difference > std::chrono::seconds(LARGEST_CLOCK_DIFFERENCE) ? holder_time - unix_seconds(own_time)
                                                                     : 0;
}

bool continues_session(const HolderResume& resume, const IssuedShare& share, const SessionAccepted& session,
                       ExpectedSequences sequences) {
  return resume.request_id == share.request.request_id && resume.session_id == session.session_id &&
         resume.request_hash == share.request_hash && resume.expected_sequence >= sequences.lowest &&
         resume.expected_sequence <= sequences.highest &&
         resume.remaining_signatures <= session.max_signatures && resume.expires_at == session.expires_at &&
         verify_holder_resume_proof(share.connect_secret, resume);
}

// It owns all that it touches, because nobody waits for it when it is cancelled.
Task<> hear(ShareLimits limits, TlsIdentity identity, TcpConnection connection,
            std::shared_ptr<Channel<Newcomer>> heard) {
  auto link = co_await accept_holder_connection(limits, std::move(identity), std::move(connection));
  if (!link) co_return;
  auto first = co_await link->receive(limits.step);
  if (auto* resume = first ? std::get_if<HolderResume>(&*first) : nullptr)
    co_await heard->send({std::move(*link), std::move(*resume)});
}

class Hearings {
 public:
  Hearings() = default;
  Hearings(const Hearings&) = delete;
  Hearings& operator=(const Hearings&) = delete;
  ~Hearings() {
    for (TaskHandle& task : tasks_) task.cancel();
  }

  void add(TaskHandle task) {
    std::erase_if(tasks_, [](TaskHandle& known) { return known.finished().fired(); });
    if (tasks_.size() == MOST_NEWCOMERS) {
      tasks_.front().cancel();
      tasks_.pop_front();
    }
    tasks_.push_back(std::move(task));
  }

 private:
  std::deque<TaskHandle> tasks_;  // the oldest first
};

}  // namespace

Task<Result<Link>> accept_holder_connection(ShareLimits limits, TlsIdentity identity,
                                            TcpConnection connection) {
  const auto secured = co_await connection.start_tls(std::move(identity), limits.step);
  if (!secured)
    co_return step_failure(secured.error(), "holder không hoàn tất TLS đúng hạn",
                           "holder không vượt qua TLS pinning: ");
  auto socket = co_await accept_websocket(std::move(connection), limits.step, WEBSOCKET_MESSAGE_LIMIT);
  if (!socket)
    co_return step_failure(socket.error(), "holder không hoàn tất WebSocket đúng hạn",
                           "không nâng cấp được WebSocket: ");
  co_return Link(std::move(*socket), limits, HOLDER);
}

Task<Result<RequesterGrant>> answer_challenge(const RemoteSharingState& state, const IssuedShare& share,
                                              Link& link) {
  auto first = co_await link.receive(state.limits.step);
  if (!first) co_return pass_on(first);
  const auto* challenge = std::get_if<HolderChallenge>(&*first);
  if (!challenge || challenge->request_id != share.request.request_id ||
      challenge->request_hash != share.request_hash || challenge->session_id.size() > LONGEST_SESSION_ID)
    co_return failure(SESSION_FAILED, "holder gửi challenge không hợp lệ");

  WallClock clock = clock_from_now_on(state);
  const UtcTime own_time = clock();
  const UnixSeconds time = unix_seconds(own_time);
  if (challenge->expires_at < time ||
      challenge->expires_at > time + CHALLENGE_SECONDS + LARGEST_CLOCK_DIFFERENCE ||
      !verify_holder_connect_proof(share.connect_secret, *challenge))
    co_return failure(SESSION_FAILED, "không xác thực được holder hoặc challenge đã hết hạn");

  ApprovalKey session_key = ApprovalKey::generate();
  const Bytes transcript = delegated_session_proof_transcript(*challenge, session_key.public_key());
  const RequesterProof proof{.request_id = challenge->request_id,
                             .session_id = challenge->session_id,
                             .session_approval_key_base64url = base64url(session_key.public_key()),
                             .signature_base64url = share.approval_key.sign_transcript(transcript)};
  if (auto sent = co_await link.send(proof); !sent) co_return pass_on(sent);

  auto second = co_await link.receive(state.limits.step);
  if (!second) co_return pass_on(second);
  if (const auto* error = std::get_if<Error>(&*second)) co_return failure(SESSION_FAILED, error->message);
  const auto* accepted = std::get_if<SessionAccepted>(&*second);
  if (!accepted || accepted->session_id != challenge->session_id)
    co_return failure(SESSION_FAILED, "holder không xác nhận phiên đúng giao thức");
  co_return RequesterGrant{*accepted, std::move(session_key), holder_clock_lead(*challenge, own_time),
                           std::move(clock)};
}

Task<> hear_newcomers(const ShareLimits& limits, const IssuedShare& share,
                      std::shared_ptr<Channel<Newcomer>> heard) {
  const auto executor = co_await asio::this_coro::executor;
  Hearings hearings;
  while (true) {
    TcpConnection connection = co_await share.listener->accept();
    hearings.add(spawn(executor, hear(limits, share.identity, std::move(connection), heard)));
  }
}

Task<bool> answer_resume(const RemoteSharingState& state, const IssuedShare& share,
                         const RequesterGrant& grant, ExpectedSequences sequences, Newcomer& newcomer) {
  const HolderResume& resume = newcomer.resume;
  if (!continues_session(resume, share, grant.accepted, sequences)) co_return false;

  const RequesterResumeProof proof{
      .session_id = resume.session_id,
      .nonce_base64url = resume.nonce_base64url,
      .expected_sequence = resume.expected_sequence,
      .signature_base64url = grant.session_key.sign_transcript(requester_resume_transcript(resume))};
  if (!co_await newcomer.link.send(proof)) co_return false;

  const SessionResumed announced{resume.session_id, resume.expected_sequence, resume.remaining_signatures,
                                 resume.expires_at};
  const auto answer = co_await newcomer.link.receive(state.limits.step);
  const auto* confirmed = answer ? std::get_if<SessionResumed>(&*answer) : nullptr;
  co_return confirmed && *confirmed == announced;
}

}  // namespace vezuz_izev::remote
