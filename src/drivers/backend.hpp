#pragma once

#include "async/async.hpp"
#include "drivers/records.hpp"

namespace vezuz_izev {

// How asynchronous code reaches the tokens. Each call runs on the blocking pool, one token operation at a
// time; its arguments are owned by the call, and a PIN is wiped on every way out. A call whose task is
// cancelled before its turn never reaches the token.
class SignerBackend {
 public:
  virtual ~SignerBackend() = default;

  virtual Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() = 0;  // reads every token afresh

  // Names, for people, what the last list left out because its time was over. Empty when nothing was.
  virtual std::string expired_certificates() { return {}; }

  virtual Task<Result<TokenSignature>> sign_sha256_digest(std::string token_id, Sha256 digest,
                                                          SecretText pin) = 0;
  virtual Task<Result<std::vector<TokenSignature>>> sign_sha256_digests(std::string token_id,
                                                                        std::vector<Sha256> digests,
                                                                        SecretText pin) = 0;
  virtual Task<Result<TokenSignature>> sign_sha1_digest(std::string token_id, Sha1 digest,
                                                        SecretText pin) = 0;
  virtual Task<Result<std::vector<TokenSignature>>> sign_sha1_digests(std::string token_id,
                                                                      std::vector<Sha1> digests,
                                                                      SecretText pin) = 0;
  virtual Task<Result<>> verify_pin(std::string token_id, SecretText pin) = 0;
};

class PdfSignerBackend {
 public:
  virtual ~PdfSignerBackend() = default;

  // A dry run: finds out, before anybody is asked, whether the document can be signed.
  virtual Task<Result<>> prepare_pdf(std::string token_id, std::string signing_request_id, Bytes pdf) = 0;
  virtual Task<Result<SignedPdf>> sign_pdf(PdfSignJob job) = 0;
};

}  // namespace vezuz_izev
