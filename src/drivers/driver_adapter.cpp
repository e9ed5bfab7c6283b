#include "drivers/driver_adapter.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <exception>

#include "async/turns.hpp"
#include "drivers/adapter_rules.hpp"
#include "drivers/card_driver.hpp"
#include "drivers/timestamp_transport.hpp"

namespace vezuz_izev {

// The drivers, and what they read last. Whoever calls a driver must have the turn of `one_operation`.
class DriverAdapter::Tokens {
 public:
  struct Reading {
    std::uint64_t number = 0;
    Result<std::vector<DriverCertificate>> certificates;
  };

  Tokens(DriverRegistry registry, WallClock given_clock)
      : clock(std::move(given_clock)), registry_(std::move(registry)) {}

  const WallClock clock;
  Turns one_operation;
  Turns one_listing;  // taken first, so that a signature has at most one listing before it in the queue

  std::uint64_t readings_begun() const { return readings_begun_; }

  Reading last_reading() const {
    std::lock_guard lock(reading_mutex_);
    return last_reading_;
  }

  Result<std::vector<DriverCertificate>> read() {
    const std::uint64_t number = ++readings_begun_;
    auto certificates = ask_every_driver();
    std::lock_guard lock(reading_mutex_);
    last_reading_ = {number, certificates};
    return certificates;
  }

  Result<std::vector<TokenSignature>> sign(std::string_view token_id, const std::vector<Sha256>& digests,
                                           const SecretText& pin) {
    const auto driver = registry_.driver_of(token_id);
    if (!driver) return pass_on(driver);
    return (*driver)->sign_sha256_digests(token_id, digests, pin);
  }

  Result<std::vector<TokenSignature>> sign(std::string_view token_id, const std::vector<Sha1>& digests,
                                           const SecretText& pin) {
    const auto driver = registry_.driver_of(token_id);
    if (!driver) return pass_on(driver);
    return (*driver)->sign_sha1_digests(token_id, digests, pin);
  }

  Result<> verify_pin(std::string_view token_id, const SecretText& pin) {
    const auto driver = registry_.driver_of(token_id);
    if (!driver) return pass_on(driver);
    return (*driver)->verify_pin(token_id, pin);
  }

 private:
  // An error counts only when no driver read anything: one family's trouble must not hide another's token.
  Result<std::vector<DriverCertificate>> ask_every_driver() {
    CardReadings readings;
    std::optional<ServiceError> first_error;
    std::vector<DriverCertificate> certificates;
    for (const auto& [name_space, driver] : registry_.entries()) {
      auto listed = driver->list_certificates(readings);
      if (listed)
        std::ranges::move(*listed, std::back_inserter(certificates));
      else if (!first_error)
        first_error = std::move(listed.error());
    }
    if (certificates.empty() && first_error) return std::unexpected(*first_error);
    return certificates;
  }

  DriverRegistry registry_;
  std::atomic<std::uint64_t> readings_begun_ = 0;
  mutable std::mutex reading_mutex_;
  Reading last_reading_;
};

namespace {

using SharedTokens = std::shared_ptr<DriverAdapter::Tokens>;

// Runs on the blocking pool what returns a Result. An exception there is a bug, but not one to end the agent.
template <class Work, class Outcome = std::invoke_result_t<Work&>>
Task<Outcome> run_work(Line line, Work work) {
  auto guarded = [work = std::move(work)]() mutable -> Outcome {
    try {
      return work();
    } catch (const std::exception& failure) {
      return std::unexpected(blocking_worker_error(failure.what()));
    }
  };
  return run_blocking(std::move(guarded), line);
}

// The turn goes with the work, which outlives a task that is cancelled.
template <class Work, class Outcome = std::invoke_result_t<Work&, DriverAdapter::Tokens&>>
Task<Outcome> run_token_work(SharedTokens tokens, Work work) {
  auto turn = co_await tokens->one_operation.take();
  co_return co_await run_work(
      Line::none, [tokens, work = std::move(work), turn = std::move(turn)] { return work(*tokens); });
}

// All who asked before a reading began share it. One that was under way may have missed a token.
Task<Result<std::vector<DriverCertificate>>> read_certificates(SharedTokens tokens) {
  const std::uint64_t too_old = tokens->readings_begun();
  const auto turn = co_await tokens->one_listing.take();
  if (auto last = tokens->last_reading(); last.number > too_old) co_return std::move(last.certificates);
  co_return co_await run_token_work(tokens, [](auto& held) { return held.read(); });
}

Task<Result<std::vector<TokenCertificateEntry>>> list_entries(SharedTokens tokens) {
  auto certificates = co_await read_certificates(tokens);
  if (!certificates) co_return pass_on(certificates);
  std::vector<TokenCertificateEntry> entries;
  for (DriverCertificate& certificate : *certificates)
    if (auto entry = driver_certificate_entry(std::move(certificate), tokens->clock()))
      entries.push_back(std::move(*entry));
  co_return entries;
}

Task<Result<DriverCertificate>> read_certificate(SharedTokens tokens, std::string token_id) {
  const auto certificates = co_await read_certificates(tokens);
  if (!certificates) co_return pass_on(certificates);
  co_return find_valid_local_certificate(*certificates, token_id, tokens->clock());
}

// For a signature, which proves by itself that the token is still there: saves a reading of all cards.
Task<Result<DriverCertificate>> remembered_certificate(SharedTokens tokens, std::string token_id) {
  if (const auto last = tokens->last_reading().certificates)
    if (auto known = find_valid_local_certificate(*last, token_id, tokens->clock())) co_return known;
  co_return co_await read_certificate(tokens, std::move(token_id));
}

Task<Result<PreparedPdf>> prepare(Bytes pdf, PdfSignatureOptions appearance) {
  return run_work(Line::computing, [pdf = std::move(pdf), appearance = std::move(appearance)]() mutable {
    return prepare_pdf_signature(std::move(pdf), appearance);
  });
}

Task<Result<>> rehearse_pdf(SharedTokens tokens, std::string token_id, std::string field_name, Bytes pdf) {
  const auto certificate = co_await read_certificate(tokens, std::move(token_id));
  if (!certificate) co_return pass_on(certificate);

  auto appearance = viri_legacy_pdf_appearance(std::move(field_name), *certificate, false,
                                               VisualSignatureMode::automatic, tokens->clock());
  const auto prepared = co_await prepare(std::move(pdf), std::move(appearance));
  if (!prepared) co_return pass_on(prepared);
  co_return Result<>();
}

// A document that lacks only its signature.
struct PdfToSign {
  PreparedPdf prepared;
  DriverCertificate certificate;
  SecretText pin;
  std::optional<TimestampAuthority> timestamps;
};

// The token is let go of with the signature: a timestamp authority may take its time.
Result<SignedPdf> finish_pdf(DriverAdapter::Tokens& tokens, Turns::Turn& turn, PdfToSign& pdf) {
  auto& [prepared, certificate, pin, timestamps] = pdf;
  std::string algorithm;
  const SignDigest sign_once = [&](const Sha256& digest) -> Result<Bytes> {
    auto signature = expect_single_signature(tokens.sign(certificate.token_id, std::vector{digest}, pin));
    turn.end();
    if (!signature) return pass_on(signature);
    algorithm = signature->algorithm;
    return std::move(signature->signature);
  };
  const auto signer = Certificate::parse(certificate.certificate_der);
  const auto embedded = sign_prepared_pdf(prepared, *signer, sign_once, timestamps ? &*timestamps : nullptr);
  if (!embedded) return pass_on(embedded);

  return SignedPdf{.pdf = std::move(prepared.document),
                   .company_name = certificate.display_name,
                   .page_number = prepared.page_number,
                   .field_name = prepared.field_name,
                   .certificate = {certificate.subject, certificate.serial, certificate.fingerprint},
                   .algorithm = algorithm + (timestamps ? "+RFC3161" : "")};
}

Task<Result<SignedPdf>> sign_pdf_job(SharedTokens tokens, PdfSignJob job) {
  std::optional<TimestampAuthority> timestamps;
  if (job.timestamp) {
    auto settings = timestamp_settings_from_environment();
    if (!settings) co_return pass_on(settings);
    timestamps.emplace(std::move(*settings), post_timestamp_request);
  }

  auto certificate = co_await remembered_certificate(tokens, job.token_id);
  if (!certificate) co_return pass_on(certificate);
  auto appearance = viri_legacy_pdf_appearance(job.signature_id, *certificate, job.efy_appearance,
                                               job.visual_signature_mode, tokens->clock());
  auto prepared = co_await prepare(std::move(job.pdf), std::move(appearance));
  if (!prepared) co_return pass_on(prepared);

  PdfToSign pdf{std::move(*prepared), std::move(*certificate), std::move(job.pin), std::move(timestamps)};
  auto turn = co_await tokens->one_operation.take();
  co_return co_await run_work(Line::none, [tokens, turn = std::move(turn), pdf = std::move(pdf)]() mutable {
    return finish_pdf(*tokens, turn, pdf);
  });
}

}  // namespace

DriverAdapter::DriverAdapter(DriverRegistry registry, WallClock clock)
    : tokens_(std::make_shared<Tokens>(std::move(registry), std::move(clock))) {}

Task<Result<std::vector<TokenCertificateEntry>>> DriverAdapter::list_tokens() {
  return list_entries(tokens_);
}

std::string DriverAdapter::expired_certificates() {
  const auto certificates = tokens_->last_reading().certificates;
  if (!certificates) return "";
  std::vector<std::string> expired;
  for (const DriverCertificate& driver : *certificates) {
    const auto certificate = Certificate::parse(driver.certificate_der);
    const auto end = certificate ? certificate->not_after() : std::nullopt;
    if (end && *end <= tokens_->clock())
      expired.push_back(fmt::format("{} ({})", driver.label, format_utc(*end, "%Y-%m-%d")));
  }
  return fmt::format("{}", fmt::join(expired, ", "));
}

Task<Result<TokenSignature>> DriverAdapter::sign_sha256_digest(std::string token_id, Sha256 digest,
                                                               SecretText pin) {
  return run_token_work(tokens_,
                        [token_id = std::move(token_id), digest, pin = std::move(pin)](Tokens& tokens) {
                          return expect_single_signature(tokens.sign(token_id, std::vector{digest}, pin));
                        });
}

Task<Result<std::vector<TokenSignature>>> DriverAdapter::sign_sha256_digests(std::string token_id,
                                                                             std::vector<Sha256> digests,
                                                                             SecretText pin) {
  return run_token_work(
      tokens_, [token_id = std::move(token_id), digests = std::move(digests),
                pin = std::move(pin)](Tokens& tokens) { return tokens.sign(token_id, digests, pin); });
}

Task<Result<TokenSignature>> DriverAdapter::sign_sha1_digest(std::string token_id, Sha1 digest,
                                                             SecretText pin) {
  return run_token_work(tokens_,
                        [token_id = std::move(token_id), digest, pin = std::move(pin)](Tokens& tokens) {
                          return expect_single_signature(tokens.sign(token_id, std::vector{digest}, pin));
                        });
}

Task<Result<std::vector<TokenSignature>>> DriverAdapter::sign_sha1_digests(std::string token_id,
                                                                           std::vector<Sha1> digests,
                                                                           SecretText pin) {
  return run_token_work(
      tokens_, [token_id = std::move(token_id), digests = std::move(digests),
                pin = std::move(pin)](Tokens& tokens) { return tokens.sign(token_id, digests, pin); });
}

Task<Result<>> DriverAdapter::verify_pin(std::string token_id, SecretText pin) {
  return run_token_work(tokens_, [token_id = std::move(token_id), pin = std::move(pin)](Tokens& tokens) {
    return tokens.verify_pin(token_id, pin);
  });
}

Task<Result<>> DriverAdapter::prepare_pdf(std::string token_id, std::string signing_request_id, Bytes pdf) {
  return rehearse_pdf(tokens_, std::move(token_id), std::move(signing_request_id), std::move(pdf));
}

Task<Result<SignedPdf>> DriverAdapter::sign_pdf(PdfSignJob job) {
  return sign_pdf_job(tokens_, std::move(job));
}

}  // namespace vezuz_izev
