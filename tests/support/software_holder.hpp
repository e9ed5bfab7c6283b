#pragma once

#include "tests/support/signing_setup.hpp"

namespace vezuz_izev::testing {

// The way to another machine, with every request approved; its token is `backend`.
class SoftwareHolder final : public RemoteHolder {
 public:
  explicit SoftwareHolder(std::shared_ptr<SoftwareBackend> backend) : backend_(std::move(backend)) {}

  Task<Result<TokenSignature>> sign_digest(RemoteDigestRequest request) override {
    asked.push_back(request.origin + " " + request.request_id + " " + request.description.value_or("-"));
    SecretText pin = SecretText::copy_of(SigningSetup::PIN);
    co_return co_await backend_->sign_sha256_digest(request.holder_token_id, request.digest, std::move(pin));
  }
  Task<Result<SignedPdf>> sign_pdf(RemotePdfRequest request) override {
    asked.push_back(request.origin + " " + request.request_id + " " + request.description.value_or("-"));
    PdfSignJob job{.signature_id = request.signature_id,
                   .token_id = request.holder_token_id,
                   .pdf = std::move(request.pdf),
                   .pin = SecretText::copy_of(SigningSetup::PIN)};
    auto document = co_await backend_->sign_pdf(std::move(job));
    if (document && tamper) tamper(document->pdf);
    co_return document;
  }

  std::function<void(Bytes& signed_pdf)> tamper;
  std::vector<std::string> asked;  // origin, request and description of each

 private:
  std::shared_ptr<SoftwareBackend> backend_;
};

}  // namespace vezuz_izev::testing
