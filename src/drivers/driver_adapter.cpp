#include "drivers/driver_adapter.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <exception>

#include "drivers/adapter_rules.hpp"
#include "drivers/card_driver.hpp"
#include "drivers/timestamp_transport.hpp"

namespace vezuz_izev {

// The registry with the lock that lets one token operation run at a time. Its functions block.
class DriverAdapter::Tokens {
 public:
  explicit Tokens(DriverRegistry registry) : registry_(std::move(registry)) {}

  Result<std::vector<TokenCertificateEntry>> list() {
    std::lock_guard lock(one_operation_);
    if (auto read = read_certificates(); !read) return pass_on(read);
    std::vector<TokenCertificateEntry> entries;
    for (const DriverCertificate& certificate : certificates_)
      if (auto entry = driver_certificate_entry(certificate, system_time()))
        entries.push_back(std::move(*entry));
    return entries;
  }

  std::string expired_certificates() {
    std::lock_guard lock(one_operation_);
    std::vector<std::string> expired;
    for (const DriverCertificate& driver : certificates_) {
      const auto certificate = Certificate::parse(driver.certificate_der);
      const auto end = certificate ? certificate->not_after() : std::nullopt;
      if (end && *end <= system_time())
        expired.push_back(fmt::format("{} ({})", driver.label, format_utc(*end, "%Y-%m-%d")));
    }
    return fmt::format("{}", fmt::join(expired, ", "));
  }

  Result<std::vector<TokenSignature>> sign(std::string_view token_id, const std::vector<Sha256>& digests,
                                           const SecretText& pin) {
    std::lock_guard lock(one_operation_);
    const auto driver = registry_.driver_of(token_id);
    if (!driver) return pass_on(driver);
    return (*driver)->sign_sha256_digests(token_id, digests, pin);
  }

  Result<std::vector<TokenSignature>> sign(std::string_view token_id, const std::vector<Sha1>& digests,
                                           const SecretText& pin) {
    std::lock_guard lock(one_operation_);
    const auto driver = registry_.driver_of(token_id);
    if (!driver) return pass_on(driver);
    return (*driver)->sign_sha1_digests(token_id, digests, pin);
  }

  Result<> verify_pin(std::string_view token_id, const SecretText& pin) {
    std::lock_guard lock(one_operation_);
    const auto driver = registry_.driver_of(token_id);
    if (!driver) return pass_on(driver);
    return (*driver)->verify_pin(token_id, pin);
  }

  Result<DriverCertificate> read_certificate(std::string_view token_id) {
    std::lock_guard lock(one_operation_);
    if (auto read = read_certificates(); !read) return pass_on(read);
    return find_valid_local_certificate(certificates_, token_id, system_time());
  }

  // For a signature, which proves by itself that the token is still there: saves a reading of all cards.
  Result<DriverCertificate> remembered_certificate(std::string_view token_id) {
    {
      std::lock_guard lock(one_operation_);
      auto known = find_valid_local_certificate(certificates_, token_id, system_time());
      if (known) return known;
    }
    return read_certificate(token_id);
  }

 private:
  // An error counts only when no driver read anything: one family's trouble must not hide another's token.
  Result<> read_certificates() {
    CardReadings readings;
    std::optional<ServiceError> first_error;
    certificates_.clear();
    for (const auto& [name_space, driver] : registry_.entries()) {
      auto listed = driver->list_certificates(readings);
      if (listed)
        std::ranges::move(*listed, std::back_inserter(certificates_));
      else if (!first_error)
        first_error = std::move(listed.error());
    }
    if (certificates_.empty() && first_error) return std::unexpected(*first_error);
    return {};
  }

  DriverRegistry registry_;
  std::mutex one_operation_;
  std::vector<DriverCertificate> certificates_;  // as last read
};

namespace {

// Runs on the blocking pool what returns a Result. An exception there is a bug, but not one to end the agent.
template <class Work, class Outcome = std::invoke_result_t<Work&>>
Task<Outcome> run_token_work(Work work) {
  return run_blocking([work = std::move(work)]() mutable -> Outcome {
    try {
      return work();
    } catch (const std::exception& failure) {
      return std::unexpected(blocking_worker_error(failure.what()));
    }
  });
}

Result<> prepare_pdf_now(DriverAdapter::Tokens& tokens, std::string_view token_id, std::string field_name,
                         Bytes pdf) {
  const auto certificate = tokens.read_certificate(token_id);
  if (!certificate) return pass_on(certificate);

  const auto appearance = viri_legacy_pdf_appearance(std::move(field_name), *certificate, false,
                                                     VisualSignatureMode::automatic, system_time());
  const auto prepared = prepare_pdf_signature(std::move(pdf), appearance);
  if (!prepared) return pass_on(prepared);
  return {};
}

// The token is held for the signature alone: not while the document is written, nor while a timestamp
// authority takes its time.
Result<SignedPdf> sign_pdf_now(DriverAdapter::Tokens& tokens, PdfSignJob& job) {
  std::optional<TimestampAuthority> timestamps;
  if (job.timestamp) {
    auto settings = timestamp_settings_from_environment();
    if (!settings) return pass_on(settings);
    timestamps.emplace(std::move(*settings), post_timestamp_request);
  }

  const auto certificate = tokens.remembered_certificate(job.token_id);
  if (!certificate) return pass_on(certificate);
  const auto signer = Certificate::parse(certificate->certificate_der);

  const auto appearance = viri_legacy_pdf_appearance(job.signature_id, *certificate, job.efy_appearance,
                                                     job.visual_signature_mode, system_time());
  auto prepared = prepare_pdf_signature(std::move(job.pdf), appearance);
  if (!prepared) return pass_on(prepared);

  std::string algorithm;
  const SignDigest sign_once = [&](const Sha256& digest) -> Result<Bytes> {
    auto signature = expect_single_signature(tokens.sign(job.token_id, std::vector{digest}, job.pin));
    if (!signature) return pass_on(signature);
    algorithm = signature->algorithm;
    return std::move(signature->signature);
  };
  const auto embedded = sign_prepared_pdf(*prepared, *signer, sign_once, timestamps ? &*timestamps : nullptr);
  if (!embedded) return pass_on(embedded);

  return SignedPdf{.pdf = std::move(prepared->document),
                   .company_name = certificate->display_name,
                   .page_number = prepared->page_number,
                   .field_name = prepared->field_name,
                   .certificate = {certificate->subject, certificate->serial, certificate->fingerprint},
                   .algorithm = algorithm + (timestamps ? "+RFC3161" : "")};
}

}  // namespace

DriverAdapter::DriverAdapter(DriverRegistry registry)
    : tokens_(std::make_shared<Tokens>(std::move(registry))) {}

Task<Result<std::vector<TokenCertificateEntry>>> DriverAdapter::list_tokens() {
  return run_token_work([tokens = tokens_] { return tokens->list(); });
}

std::string DriverAdapter::expired_certificates() {
  return tokens_->expired_certificates();
}

Task<Result<TokenSignature>> DriverAdapter::sign_sha256_digest(std::string token_id, Sha256 digest,
                                                               SecretText pin) {
  return run_token_work([tokens = tokens_, token_id = std::move(token_id), digest, pin = std::move(pin)] {
    return expect_single_signature(tokens->sign(token_id, std::vector{digest}, pin));
  });
}

Task<Result<std::vector<TokenSignature>>> DriverAdapter::sign_sha256_digests(std::string token_id,
                                                                             std::vector<Sha256> digests,
                                                                             SecretText pin) {
  return run_token_work([tokens = tokens_, token_id = std::move(token_id), digests = std::move(digests),
                         pin = std::move(pin)] { return tokens->sign(token_id, digests, pin); });
}

Task<Result<TokenSignature>> DriverAdapter::sign_sha1_digest(std::string token_id, Sha1 digest,
                                                             SecretText pin) {
  return run_token_work([tokens = tokens_, token_id = std::move(token_id), digest, pin = std::move(pin)] {
    return expect_single_signature(tokens->sign(token_id, std::vector{digest}, pin));
  });
}

Task<Result<std::vector<TokenSignature>>> DriverAdapter::sign_sha1_digests(std::string token_id,
                                                                           std::vector<Sha1> digests,
                                                                           SecretText pin) {
  return run_token_work([tokens = tokens_, token_id = std::move(token_id), digests = std::move(digests),
                         pin = std::move(pin)] { return tokens->sign(token_id, digests, pin); });
}

Task<Result<>> DriverAdapter::verify_pin(std::string token_id, SecretText pin) {
  return run_token_work([tokens = tokens_, token_id = std::move(token_id), pin = std::move(pin)] {
    return tokens->verify_pin(token_id, pin);
  });
}

Task<Result<>> DriverAdapter::prepare_pdf(std::string token_id, std::string signing_request_id, Bytes pdf) {
  return run_token_work([tokens = tokens_, token_id = std::move(token_id),
                         field_name = std::move(signing_request_id), pdf = std::move(pdf)]() mutable {
    return prepare_pdf_now(*tokens, token_id, std::move(field_name), std::move(pdf));
  });
}

Task<Result<SignedPdf>> DriverAdapter::sign_pdf(PdfSignJob job) {
  return run_token_work(
      [tokens = tokens_, job = std::move(job)]() mutable { return sign_pdf_now(*tokens, job); });
}

}  // namespace vezuz_izev
