#pragma once

#include <functional>

#include "async/async.hpp"
#include "drivers/records.hpp"

namespace vezuz_izev {

// What is plugged in, for whoever watches it.
struct TokenSurvey {
  std::uint64_t changes = 0;                          // another number once a token has come or gone
  Result<std::vector<TokenCertificateEntry>> tokens;  // an error when no token could be read
  std::string trouble;    // for people: why a token is not among them, or none at all
  bool may_grow = false;  // without a card coming or going, so it is worth another look
};

// How asynchronous code reaches the tokens. Each call runs on the blocking pool, one operation at a time for
// each token; its arguments are owned by the call, and a PIN is wiped on every way out. A call whose task is
// cancelled before the PIN is on its way to the token never presents it.
class SignerBackend {
 public:
  virtual ~SignerBackend() = default;

  virtual Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() = 0;  // reads every token afresh

  // ---- For whoever watches the tokens

  virtual TokenSurvey look_at_tokens() { return {}; }  // touches no card and blocks for a moment

  virtual Task<TokenSurvey> survey_tokens(bool afresh);  // else reads only what is not known yet

  // `call` comes from any thread when the tokens may hold something else than the last survey has told.
  virtual void when_outdated(std::function<void()> call) { std::ignore = call; }

  // ---- What takes a PIN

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
