#include "drivers/driver_adapter.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <exception>

#include "drivers/adapter_rules.hpp"
#include "drivers/timestamp_transport.hpp"
#include "drivers/token_errors.hpp"
#include "drivers/token_readers.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {

struct DriverAdapter::Tokens {
  Tokens(DriverRegistry registry, WallClock given_clock, Milliseconds patience)
      : drivers(std::move(registry)),
        clock(std::move(given_clock)),
        readers(std::make_shared<TokenReaders>(drivers.roads(), patience)) {}

  const DriverRegistry drivers;
  const WallClock clock;
  const std::shared_ptr<TokenReaders> readers;

  std::mutex mutex;
  std::function<void()> when_outdated;
};

namespace {

using SharedTokens = std::shared_ptr<DriverAdapter::Tokens>;
using SharedReader = std::shared_ptr<TokenReader>;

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

// ---- What is plugged in

// Two tokens may hold copies of one certificate, and one token may hold it twice.
std::vector<DriverCertificate> certificates_in(const DriverAdapter::Tokens& tokens,
                                               const CardsInSight& sight) {
  std::vector<DriverCertificate> certificates;
  for (const SharedReader& reader : sight.readers)
    for (DriverCertificate& certificate : tokens.drivers.certificates_in(*reader))
      if (std::ranges::count(certificates, certificate.token_id, &DriverCertificate::token_id) == 0)
        certificates.push_back(std::move(certificate));
  return certificates;
}

std::vector<TokenCertificateEntry> entries_of(const std::vector<DriverCertificate>& certificates,
                                              UtcTime now) {
  std::vector<TokenCertificateEntry> entries;
  for (const DriverCertificate& certificate : certificates)
    if (auto entry = driver_certificate_entry(certificate, now)) entries.push_back(std::move(*entry));
  return entries;
}

// Why something is not on the list. A closed road is missed only when the others led to nothing.
std::vector<TokenReader::Fault> faults_in(const CardsInSight& sight, bool nothing_was_read) {
  std::vector<TokenReader::Fault> faults;
  if (sight.closed_road && nothing_was_read) faults.push_back({*sight.closed_road, true});
  for (const SharedReader& reader : sight.readers)
    if (auto fault = reader->fault()) faults.push_back(std::move(*fault));
  return faults;
}

// The holder of an expired certificate has plugged the token in and must hear why it is not listed, also when
// another company's is. Nobody misses the old certificate that a renewal leaves on the token.
std::string expiry_notice(const std::vector<DriverCertificate>& certificates,
                          const std::vector<TokenCertificateEntry>& valid) {
  std::vector<std::string> names;
  for (const DriverCertificate& driver : certificates) {
    const auto certificate = Certificate::parse(driver.certificate_der);
    const auto end = certificate ? certificate->not_after() : std::nullopt;
    if (end && std::ranges::count(valid, driver.display_name, &TokenCertificateEntry::company_name) == 0)
      names.push_back(fmt::format("{} ({})", driver.label, format_utc(*end, "%Y-%m-%d")));
  }
  if (names.empty()) return {};
  return fmt::format("chứng thư đã hết hạn: {}; hãy liên hệ nơi cấp chứng thư số để gia hạn",
                     fmt::join(names, ", "));
}

TokenSurvey survey_of(const DriverAdapter::Tokens& tokens, const CardsInSight& sight) {
  const auto certificates = certificates_in(tokens, sight);
  const bool nothing_was_read = certificates.empty();
  TokenSurvey survey{.changes = sight.changes, .tokens = entries_of(certificates, tokens.clock())};
  const auto faults = faults_in(sight, nothing_was_read);
  survey.may_grow = std::ranges::any_of(faults, &TokenReader::Fault::may_pass);

  const bool nothing_to_sign_with = survey.tokens->empty();
  const auto fault = std::ranges::find_if(faults, [&](const TokenReader::Fault& each) {
    return nothing_to_sign_with || !each.error.card_is_silent();  // it may be in the wrong way round
  });
  if (fault == faults.end()) {
    survey.trouble = expiry_notice(certificates, *survey.tokens);
  } else {
    ServiceError error = token_service_error(fault->error);
    survey.trouble = error.message;
    if (nothing_was_read) survey.tokens = std::unexpected(std::move(error));
  }
  return survey;
}

Task<TokenSurvey> survey(SharedTokens tokens, bool afresh) {
  co_return survey_of(*tokens, co_await read_cards(tokens->readers, afresh));
}

// Somebody has looked, or tried to sign, and may know more than the last survey.
void tell_watcher(DriverAdapter::Tokens& tokens) {
  std::lock_guard lock(tokens.mutex);
  if (tokens.when_outdated) tokens.when_outdated();
}

Task<Result<std::vector<TokenCertificateEntry>>> list(SharedTokens tokens) {
  auto listed = (co_await survey(tokens, true)).tokens;
  if (listed) tell_watcher(*tokens);
  co_return listed;
}

// ---- One token

std::string fingerprint_of(std::string_view token_id) {
  return ascii_upper(token_id.substr(token_id.find(':') + 1));
}

Task<Result<DriverCertificate>> find_certificate(SharedTokens tokens, std::string token_id) {
  const CardsInSight sight = co_await find_card(tokens->readers, fingerprint_of(token_id));
  co_return find_valid_local_certificate(certificates_in(*tokens, sight), token_id, tokens->clock());
}

Task<Result<SharedReader>> find_reader(SharedTokens tokens, std::string token_id) {
  const auto driver = tokens->drivers.driver_of(token_id);
  if (!driver) co_return pass_on(driver);

  const std::string fingerprint = fingerprint_of(token_id);
  const CardsInSight sight = co_await find_card(tokens->readers, fingerprint);
  auto holders = sight.readers;
  std::erase_if(holders, [&](const SharedReader& reader) { return !reader->holds(fingerprint); });
  if (holders.size() == 1) co_return holders.front();
  if (holders.size() > 1)  // each has a PIN of its own
    co_return failure("ambiguous_token", "có nhiều USB token chứa cùng chứng thư này; hãy chỉ cắm một token");
  const auto faults = faults_in(sight, true);
  const auto passing = std::ranges::find(faults, true, &TokenReader::Fault::may_pass);
  co_return std::unexpected(token_service_error(
      passing != faults.end() ? passing->error : ViriTokenError{ViriTokenError::Kind::not_found}));
}

// The turn goes with the work, which outlives a task that is cancelled.
struct TurnAtToken {
  SharedReader reader;
  std::shared_ptr<Event> card_is_ours;
  Turns::Turn turn;
};

// A certificate may end while the person types, while the token is busy or in the middle of a batch. What is
// signed after its end is worth nothing.
template <class Work, class Outcome = std::invoke_result_t<Work&, TurnAtToken&>>
auto while_valid(SharedTokens tokens, std::string token_id, Work work) {
  return [tokens = std::move(tokens), token_id = std::move(token_id),
          work = std::move(work)](TurnAtToken& at) mutable -> Outcome {
    const auto held = tokens->drivers.certificates_in(*at.reader);
    const auto before = find_valid_local_certificate(held, token_id, tokens->clock());
    if (!before) return pass_on(before);
    Outcome outcome = work(at);
    const auto after = find_valid_local_certificate(held, token_id, tokens->clock());
    if (outcome && !after) return pass_on(after);
    return outcome;
  };
}

template <class Work, class Outcome = std::invoke_result_t<Work&, TurnAtToken&>>
Task<Outcome> run_in_turn(SharedReader reader, std::shared_ptr<Event> card_is_ours,
                          std::shared_ptr<Work> work) {
  TurnAtToken turn{reader, std::move(card_is_ours), co_await reader->one_operation.take()};
  co_return co_await run_work(
      Line::none, [work = std::move(work), turn = std::move(turn)]() mutable { return (*work)(turn); });
}

Task<bool> wait_with_patience(SharedReader reader, std::shared_ptr<Event> card_is_ours, TaskHandle work) {
  const auto executor = co_await asio::this_coro::executor;
  for (auto left = reader->patience_left(); left > left.zero(); left = reader->patience_left()) {
    Deadline patience(executor, left);
    const auto first = co_await first_of(work.finished(), *card_is_ours, patience.passed());
    if (first < 2) {
      co_await work.finished().wait();
      break;
    }
  }
  co_return true;  // what the card has done by now is done
}

template <class Work, class Outcome = std::invoke_result_t<Work&, TurnAtToken&>>
Task<Outcome> run_at_reader(SharedReader reader, std::shared_ptr<Event> card_is_ours,
                            std::shared_ptr<Work> work) {
  auto running = run_in_turn(reader, card_is_ours, std::move(work));
  auto outcome = co_await run_watched<Outcome>(std::move(running),
                                               std::bind_front(wait_with_patience, reader, card_is_ours));
  if (!outcome) co_return std::unexpected(token_service_error(reader->hindrance()));
  co_return std::move(*outcome);
}

template <class Work, class Outcome = std::invoke_result_t<Work&, TurnAtToken&>>
Task<Outcome> run_at_token(SharedTokens tokens, std::string token_id, Work work) {
  auto valid_work = while_valid(tokens, token_id, std::move(work));
  const auto shared_work = std::make_shared<decltype(valid_work)>(std::move(valid_work));
  for (bool is_last_try = false;; is_last_try = true) {
    const auto reader = co_await find_reader(tokens, token_id);
    if (!reader) co_return pass_on(reader);
    const auto card_is_ours = std::make_shared<Event>();
    auto outcome = co_await run_at_reader(*reader, card_is_ours, shared_work);

    // Such a card has seen no PIN, and the right one may be in another reader by now.
    const bool card_holds_something_else =
        !outcome && outcome.error().code == "token_not_found" && !card_is_ours->fired();
    if (!card_holds_something_else) co_return outcome;
    tell_watcher(*tokens);
    if (is_last_try) co_return outcome;
  }
}

// ---- Signatures

TokenResult<std::vector<CardSignature>> sign_on_card(OpenToken& token, const SecretText& pin,
                                                     const std::vector<Sha256>& digests) {
  return sign_sha256_digests_on_card(token.channel, token.key, pin, digests);
}

TokenResult<std::vector<CardSignature>> sign_on_card(OpenToken& token, const SecretText& pin,
                                                     const std::vector<Sha1>& digests) {
  return sign_sha1_digests_on_card(token.channel, token.key, pin, digests);
}

constexpr const char* algorithm_for(const Sha256&) {
  return "RSASSA-PKCS1-v1_5/SHA-256";
}
constexpr const char* algorithm_for(const Sha1&) {
  return "RSASSA-PKCS1-v1_5/SHA-1";
}

template <class Digest>
Result<std::vector<TokenSignature>> sign_at(const TurnAtToken& at, std::string_view token_id,
                                            const std::vector<Digest>& digests, const SecretText& pin) {
  auto made = at.reader->with_token(fingerprint_of(token_id), [&](OpenToken& token) {
    at.card_is_ours->fire();
    return sign_on_card(token, pin, digests);
  });
  if (!made) return std::unexpected(signing_error(made.error()));

  std::vector<TokenSignature> signatures;
  for (CardSignature& card : *made)
    signatures.push_back({.signature = std::move(card.signature),
                          .signer_subject = card.certificate.certificate.subject(),
                          .signer_serial = card.certificate.certificate.serial(),
                          .signer_fingerprint = card.certificate.sha256_fingerprint,
                          .algorithm = algorithm_for(Digest())});
  return signatures;
}

template <class Digest>
Task<Result<std::vector<TokenSignature>>> sign(SharedTokens tokens, std::string token_id,
                                               std::vector<Digest> digests, SecretText pin) {
  if (const auto possible = check_pin_text(pin.view()); !possible)
    co_return std::unexpected(token_service_error(possible.error()));
  auto work = [token_id, digests = std::move(digests), pin = std::move(pin)](const TurnAtToken& at) {
    return sign_at(at, token_id, digests, pin);
  };
  co_return co_await run_at_token(std::move(tokens), std::move(token_id), std::move(work));
}

template <class Digest>
Task<Result<TokenSignature>> sign_one(SharedTokens tokens, std::string token_id, Digest digest,
                                      SecretText pin) {
  std::vector digests{digest};
  co_return expect_single_signature(
      co_await sign(std::move(tokens), std::move(token_id), std::move(digests), std::move(pin)));
}

Task<Result<>> verify(SharedTokens tokens, std::string token_id, SecretText pin) {
  if (const auto possible = check_pin_text(pin.view()); !possible)
    co_return std::unexpected(token_service_error(possible.error()));
  auto work = [token_id, pin = std::move(pin)](const TurnAtToken& at) -> Result<> {
    const auto accepted = at.reader->with_token(fingerprint_of(token_id), [&](OpenToken& token) {
      at.card_is_ours->fire();
      return verify_pin_on_card(token, pin);
    });
    if (!accepted) return std::unexpected(token_service_error(accepted.error()));
    return {};
  };
  co_return co_await run_at_token(std::move(tokens), std::move(token_id), std::move(work));
}

// ---- PDF

Task<Result<PreparedPdf>> prepare(Bytes pdf, PdfSignatureOptions appearance) {
  return run_work(Line::computing, [pdf = std::move(pdf), appearance = std::move(appearance)]() mutable {
    return prepare_pdf_signature(std::move(pdf), appearance);
  });
}

Task<Result<>> rehearse_pdf(SharedTokens tokens, std::string token_id, std::string field_name, Bytes pdf) {
  const auto certificate = co_await find_certificate(tokens, std::move(token_id));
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
Result<SignedPdf> finish_pdf(TurnAtToken& at, PdfToSign& pdf) {
  auto& [prepared, certificate, pin, timestamps] = pdf;
  std::string algorithm;
  const SignDigest sign_once = [&](const Sha256& digest) -> Result<Bytes> {
    auto signature = expect_single_signature(sign_at(at, certificate.token_id, std::vector{digest}, pin));
    at.turn.end();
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

  auto certificate = co_await find_certificate(tokens, job.token_id);
  if (!certificate) co_return pass_on(certificate);
  auto appearance = viri_legacy_pdf_appearance(job.signature_id, *certificate, job.efy_appearance,
                                               job.visual_signature_mode, tokens->clock());
  auto prepared = co_await prepare(std::move(job.pdf), std::move(appearance));
  if (!prepared) co_return pass_on(prepared);

  PdfToSign pdf{std::move(*prepared), std::move(*certificate), std::move(job.pin), std::move(timestamps)};
  auto work = [pdf = std::move(pdf)](TurnAtToken& at) mutable { return finish_pdf(at, pdf); };
  co_return co_await run_at_token(std::move(tokens), std::move(job.token_id), std::move(work));
}

}  // namespace

DriverAdapter::DriverAdapter(DriverRegistry registry, WallClock clock, Milliseconds patience)
    : tokens_(std::make_shared<Tokens>(std::move(registry), std::move(clock), patience)) {}

Task<Result<std::vector<TokenCertificateEntry>>> DriverAdapter::list_tokens() {
  return list(tokens_);
}

TokenSurvey DriverAdapter::look_at_tokens() {
  return survey_of(*tokens_, tokens_->readers->look(TokenReaders::Look::whole));
}

Task<TokenSurvey> DriverAdapter::survey_tokens(bool afresh) {
  return survey(tokens_, afresh);
}

void DriverAdapter::when_outdated(std::function<void()> call) {
  std::lock_guard lock(tokens_->mutex);
  tokens_->when_outdated = std::move(call);
}

Task<Result<TokenSignature>> DriverAdapter::sign_sha256_digest(std::string token_id, Sha256 digest,
                                                               SecretText pin) {
  return sign_one(tokens_, std::move(token_id), digest, std::move(pin));
}

Task<Result<std::vector<TokenSignature>>> DriverAdapter::sign_sha256_digests(std::string token_id,
                                                                             std::vector<Sha256> digests,
                                                                             SecretText pin) {
  return sign(tokens_, std::move(token_id), std::move(digests), std::move(pin));
}

Task<Result<TokenSignature>> DriverAdapter::sign_sha1_digest(std::string token_id, Sha1 digest,
                                                             SecretText pin) {
  return sign_one(tokens_, std::move(token_id), digest, std::move(pin));
}

Task<Result<std::vector<TokenSignature>>> DriverAdapter::sign_sha1_digests(std::string token_id,
                                                                           std::vector<Sha1> digests,
                                                                           SecretText pin) {
  return sign(tokens_, std::move(token_id), std::move(digests), std::move(pin));
}

Task<Result<>> DriverAdapter::verify_pin(std::string token_id, SecretText pin) {
  return verify(tokens_, std::move(token_id), std::move(pin));
}

Task<Result<>> DriverAdapter::prepare_pdf(std::string token_id, std::string signing_request_id, Bytes pdf) {
  return rehearse_pdf(tokens_, std::move(token_id), std::move(signing_request_id), std::move(pdf));
}

Task<Result<SignedPdf>> DriverAdapter::sign_pdf(PdfSignJob job) {
  return sign_pdf_job(tokens_, std::move(job));
}

}  // namespace vezuz_izev
