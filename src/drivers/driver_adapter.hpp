#pragma once

#include <memory>

#include "drivers/backend.hpp"
#include "drivers/token_driver.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

// Brings the readers and the drivers together: finds the reader that holds a certificate, and works there on
// the blocking pool. Start-up makes one and hands it on as both backends.
class DriverAdapter final : public SignerBackend, public PdfSignerBackend {
 public:
  // Nobody waits longer than `patience` for a card that another program keeps. A slow token is read in two
  // seconds or three.
  explicit DriverAdapter(DriverRegistry registry, WallClock clock = system_time,
                         Milliseconds patience = std::chrono::seconds(8));

  Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() override;
  TokenSurvey look_at_tokens() override;
  Task<TokenSurvey> survey_tokens(bool afresh) override;
  void when_outdated(std::function<void()> call) override;

  Task<Result<TokenSignature>> sign_sha256_digest(std::string token_id, Sha256 digest,
                                                  SecretText pin) override;
  Task<Result<std::vector<TokenSignature>>> sign_sha256_digests(std::string token_id,
                                                                std::vector<Sha256> digests,
                                                                SecretText pin) override;
  Task<Result<TokenSignature>> sign_sha1_digest(std::string token_id, Sha1 digest, SecretText pin) override;
  Task<Result<std::vector<TokenSignature>>> sign_sha1_digests(std::string token_id, std::vector<Sha1> digests,
                                                              SecretText pin) override;
  Task<Result<>> verify_pin(std::string token_id, SecretText pin) override;

  Task<Result<>> prepare_pdf(std::string token_id, std::string signing_request_id, Bytes pdf) override;
  Task<Result<SignedPdf>> sign_pdf(PdfSignJob job) override;

  struct Tokens;

 private:
  std::shared_ptr<Tokens> tokens_;  // a call that has begun may outlive its caller
};

}  // namespace vezuz_izev
