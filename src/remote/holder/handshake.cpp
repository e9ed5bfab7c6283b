#include "remote/holder/handshake.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "remote/share_lifetime.hpp"
#include "remote/wire/approval_key.hpp"
#include "remote/wire/proofs.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr PeerTexts REQUESTER{.closed = "WebSocket requester đã đóng",
                              .broken = "WebSocket requester bị lỗi: ",
                              .silent = "requester không phản hồi heartbeat"};

// The key that approves from now on: the one that the link's key vouches for, or else that key itself.
Result<Bytes> check_requester_proof(const Invitation& invitation, const HolderChallenge& challenge,
                                    const RemoteMessage& answer, UnixSeconds now) {
  const auto* proof = std::get_if<RequesterProof>(&answer);
  if (!proof || proof->request_id != challenge.request_id || proof->session_id != challenge.session_id)
    return failure(SESSION_FAILED, "requester không trả proof đúng giao thức");
  const auto signature = decode_base64url(proof->signature_base64url);
  if (!signature) return failure(SESSION_FAILED, "chữ ký challenge không phải base64url");

  std::optional<Bytes> session_key;
  if (proof->session_approval_key_base64url) {
    session_key = decode_base64url(*proof->session_approval_key_base64url);
    if (!session_key) return failure(SESSION_FAILED, "session approval key không phải base64url");
    if (!is_uncompressed_point(*session_key))
      return failure(SESSION_FAILED, "session approval key không phải SEC1 P-256");
  }
  const Bytes transcript = session_key ? delegated_session_proof_transcript(challenge, *session_key)
                                       : session_proof_transcript(challenge);
  if (challenge.expires_at < now ||
      !verify_approval_signature(invitation.approval_key, transcript, *signature))
    return failure(SESSION_FAILED, "requester không chứng minh được private key đã đăng ký");
  return session_key.value_or(invitation.approval_key);
}

bool proves_resume(const RemoteMessage& answer, const HolderResume& resume, ByteView approval_key) {
  const auto* proof = std::get_if<RequesterResumeProof>(&answer);
  if (!proof || proof->session_id != resume.session_id || proof->nonce_base64url != resume.nonce_base64url ||
      proof->expected_sequence != resume.expected_sequence)
    return false;
  const auto signature = decode_base64url(proof->signature_base64url);
  return signature &&
         verify_approval_signature(approval_key, requester_resume_transcript(resume), *signature);
}

}  // namespace

Task<Result<Link>> connect_requester_wss(const RemoteSharingState& state, const Invitation& invitation) {
  const Milliseconds limit = state.limits.step;
  auto connection = co_await state.network.dial(invitation.host, invitation.port, limit);
  if (!connection)
    co_return step_failure(connection.error(), "requester không phản hồi trong 10 giây",
                           "không kết nối được requester: ");

  PinnedServer requester{invitation.tls_certificate, std::string(REQUESTER_TLS_SERVER_NAME)};
  const auto secured = co_await connection->start_tls(std::move(requester), limit);
  if (!secured)
    co_return step_failure(secured.error(), "requester không hoàn tất TLS trong 10 giây",
                           secured.error().code == "pin_refused" ? "certificate pin bị từ chối: "
                                                                 : "requester không khớp TLS pin: ");

  auto socket =
      co_await open_websocket(std::move(*connection), fmt::format("{}:{}", invitation.host, invitation.port),
                              session_path(invitation.request.request_id), limit, WEBSOCKET_MESSAGE_LIMIT);
  if (!socket)
    co_return step_failure(socket.error(), "requester không hoàn tất WebSocket trong 10 giây",
                           "không mở được WebSocket requester: ");
  co_return Link(std::move(*socket), state.limits, REQUESTER);
}

Task<Result<HolderGrant>> establish_session(const RemoteSharingState& state, const Invitation& invitation,
                                            PreparedShare prepared, Link& link) {
  const ShareRequestV1& request = invitation.request;
  WallClock clock = clock_from_now_on(state);
  HolderChallenge challenge{.request_id = request.request_id,
                            .session_id = new_uuid(),
                            .request_hash = invitation.request_hash,
                            .nonce_base64url = new_nonce(),
                            .expires_at = unix_seconds(clock()) + CHALLENGE_SECONDS};
  challenge.holder_proof_base64url = holder_connect_proof(invitation.connect_secret, challenge);
  if (auto sent = co_await link.send(challenge); !sent) co_return pass_on(sent);

  auto answer = co_await link.receive(state.limits.proof);
  if (!answer) co_return pass_on(answer);
  auto approval_key = check_requester_proof(invitation, challenge, *answer, unix_seconds(clock()));
  if (!approval_key) co_return pass_on(approval_key);

  if (const auto kept = commit_share_pins(state.service->tokens, std::move(prepared)); !kept)
    co_return failure(SESSION_FAILED, fmt::format("trạng thái PIN thay đổi trước khi mở phiên ({}): {}",
                                                  kept.error().code, kept.error().message));

  const SessionAccepted accepted{
      .session_id = challenge.session_id,
      .expires_at = unix_seconds(clock()) + static_cast<UnixSeconds>(request.duration_seconds),
      .max_signatures = request.max_signatures};
  if (auto sent = co_await link.send(accepted); !sent) co_return pass_on(sent);
  co_return HolderGrant{.session_id = accepted.session_id,
                        .clock = std::move(clock),
                        .expires_at = accepted.expires_at,
                        .origins = request.origins,
                        .approval_key = std::move(*approval_key),
                        .remaining_signatures = request.max_signatures};
}

Task<bool> resume_session(const RemoteSharingState& state, const Invitation& invitation,
                          const HolderGrant& grant, Link& link) {
  HolderResume resume{.request_id = invitation.request.request_id,
                      .session_id = grant.session_id,
                      .request_hash = invitation.request_hash,
                      .nonce_base64url = new_nonce(),
                      .expected_sequence = grant.expected_sequence,
                      .remaining_signatures = grant.remaining_signatures,
                      .expires_at = grant.expires_at};
  resume.holder_proof_base64url = holder_resume_proof(invitation.connect_secret, resume);
  if (!co_await link.send(resume)) co_return false;

  const auto answer = co_await link.receive(state.limits.step);
  if (!answer || !proves_resume(*answer, resume, grant.approval_key)) co_return false;
  const auto sent = co_await link.send(SessionResumed{grant.session_id, grant.expected_sequence,
                                                      grant.remaining_signatures, grant.expires_at});
  co_return sent.has_value();
}

}  // namespace vezuz_izev::remote
