#pragma once

#include "drivers/backend.hpp"
#include "tests/support/identity.hpp"

// Tokens in memory: real keys and certificates behind the interface of the drivers, and no card.
namespace vezuz_izev::testing {

class SoftwareBackend : public SignerBackend, public PdfSignerBackend {
 public:
  explicit SoftwareBackend(std::string_view pin) : pin_digest_(sha256(as_bytes(pin))) {}

  // The entry as `list_tokens` gives it. A second identity under the same token replaces the first.
  TokenCertificateEntry plug_in(const Identity& identity, std::string_view token_name = "1");
  void unplug(const std::string& token_id);

  // Called on the blocking pool when a signature is asked for, before anything else happens.
  std::function<void()> when_signing;

  // Changes what the token returns, as a faulty one would.
  std::function<void(std::vector<TokenSignature>& signatures)> tamper;

  // What the next signatures answer instead of signing; the same for the dry run of a document.
  std::optional<ServiceError> signing_failure;
  std::optional<ServiceError> preparation_failure;

  Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() override;
  Task<Result<TokenSignature>> sign_sha256_digest(std::string token_id, Sha256 digest,
                                                  SecretText pin) override;
  Task<Result<std::vector<TokenSignature>>> sign_sha256_digests(std::string token_id,
                                                                std::vector<Sha256> digests,
                                                                SecretText pin) override;
  Task<Result<TokenSignature>> sign_sha1_digest(std::string token_id, Sha1 digest, SecretText pin) override;
  Task<Result<std::vector<TokenSignature>>> sign_sha1_digests(std::string token_id, std::vector<Sha1> digests,
                                                              SecretText pin) override;
  Task<Result<>> verify_pin(std::string token_id, SecretText pin) override;

  // A PDF gets a signature that nobody sees. What only begins like one is signed by a comment behind it, with
  // the signature of its SHA-256 in Base64.
  Task<Result<>> prepare_pdf(std::string token_id, std::string signing_request_id, Bytes pdf) override;
  Task<Result<SignedPdf>> sign_pdf(PdfSignJob job) override;

 private:
  struct Token {
    Identity identity;
    TokenCertificateEntry entry;
  };
  Result<Token> open(const std::string& token_id, const SecretText& pin) const;
  Result<std::vector<TokenSignature>> sign_now(const std::string& token_id, DigestKind kind,
                                               const std::vector<Bytes>& digests,
                                               const SecretText& pin) const;
  Task<Result<std::vector<TokenSignature>>> sign(std::string token_id, DigestKind kind,
                                                 std::vector<Bytes> digests, SecretText pin);

  Sha256 pin_digest_;  // a test may look for the PIN in the process's memory
  mutable std::mutex mutex_;
  std::map<std::string, Token> tokens_;
};

}  // namespace vezuz_izev::testing
