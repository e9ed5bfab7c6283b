#pragma once

#include "remote/sharing_state.hpp"
#include "remote/wire/messages.hpp"
#include "signing/remote_tokens.hpp"

// The way from the signing flows, on their many tasks, to the one task of a session.
namespace vezuz_izev::remote {

struct RemoteSignRequest {
  // Its envelope lacks what only the session knows, and it is not approved yet.
  std::variant<SignDigest, SignPdf> operation;
  TokenCertificateEntry token;  // as this machine lists it

  // A result of the operation's kind. Let go unanswered, it tells the caller `remote_disconnected`.
  OneShot<Result<RemoteMessage>>::Sender reply;

  std::shared_ptr<CancellationSignal> cancellation;  // the caller's own
  std::shared_ptr<CancellationSignal> wait_ended;    // for whatever reason

  const OperationEnvelope& envelope() const {
    return std::visit([](const auto& kind) -> const OperationEnvelope& { return kind.envelope; }, operation);
  }
  bool is_pdf() const { return std::holds_alternative<SignPdf>(operation); }
  bool caller_has_gone() const { return cancellation->fired() || reply.abandoned(); }
};

class RequestChannel final : public RemoteHolder {
 public:
  explicit RequestChannel(const ShareLimits& limits) : limits_(limits) {}

  Task<Result<TokenSignature>> sign_digest(RemoteDigestRequest request) override;
  Task<Result<SignedPdf>> sign_pdf(RemotePdfRequest request) override;

  Channel<RemoteSignRequest>& queue() { return queue_; }

  // Releases what waits, and takes nothing more.
  void close();

 private:
  Task<Result<RemoteMessage>> ask(std::variant<SignDigest, SignPdf> operation, TokenCertificateEntry token,
                                  std::shared_ptr<CancellationSignal> cancellation);
  Task<Result<RemoteMessage>> await_answer(std::variant<SignDigest, SignPdf> operation,
                                           TokenCertificateEntry token,
                                           std::shared_ptr<CancellationSignal> cancellation);

  const ShareLimits limits_;
  Channel<RemoteSignRequest> queue_{16};
};

}  // namespace vezuz_izev::remote
