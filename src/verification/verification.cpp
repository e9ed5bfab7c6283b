#include "verification/verification.hpp"

#include <fmt/format.h>

#include <semaphore>

#include "foundation/der.hpp"
#include "verification/computing.hpp"
#include "verification/issuers.hpp"
#include "verification/pem.hpp"
#include "verification/revocation.hpp"

namespace vezuz_izev {
namespace verification {
namespace {

constexpr std::size_t MAX_INTERMEDIATES = 8;
constexpr std::size_t MAX_CERTIFICATE_TEXT = 2 << 20, MAX_CERTIFICATE_DER = 1 << 20;

constexpr const char* CHECKAT_WARNING =
    "checkAt applies to certificate path validity; OCSP/CRL freshness uses the current server time";

// One of a semaphore's permits for as long as this lives; false when none was free. It never waits.
class Permit {
 public:
  explicit Permit(std::counting_semaphore<>& permits) : permits_(permits), is_held_(permits.try_acquire()) {}
  ~Permit() {
    if (is_held_) permits_.release();
  }
  Permit(const Permit&) = delete;
  Permit& operator=(const Permit&) = delete;

  explicit operator bool() const { return is_held_; }

 private:
  std::counting_semaphore<>& permits_;
  const bool is_held_;
};

std::unexpected<ServiceError> invalid_request(std::string message) {
  return failure("invalid_certificate_request", std::move(message));
}

std::optional<Bytes> decode_base64_der(std::string_view text) {
  if (text.size() > MAX_CERTIFICATE_TEXT) return std::nullopt;
  auto der = decode_base64_lines(text);
  if (!der || der->empty() || der->size() > MAX_CERTIFICATE_DER) return std::nullopt;
  return der;
}

CertificateSummary summarise(const PathCertificate& certificate) {
  const Certificate& original = certificate.original;
  ByteView serial = original.serial_der();
  return {.subject = summary_name(original.subject_der()),
          .issuer = summary_name(original.issuer_der()),
          .serial_number = fmt::format("{:02x}", fmt::join(der::take(serial)->content, ":")),
          .sha256_fingerprint = fmt::format("{:02X}", fmt::join(sha256(original.der()), ":")),
          .not_before = certificate.not_before,
          .not_after = certificate.not_after,
          .supports_digital_signature = certificate.supports_digital_signature()};
}

struct Presented {
  PathCertificate end_entity;
  std::vector<PathCertificate> intermediates;
  CertificateSummary summary;
  std::string path_subject;
};

Result<Presented> read_certificates(const VerifyCertificateRequest& request) {
  if (request.intermediates.size() > MAX_INTERMEDIATES)
    return invalid_request(
        fmt::format("at most {} intermediate certificates are allowed", MAX_INTERMEDIATES));
  const auto der = decode_base64_der(request.certificate);
  if (!der) return invalid_request("certificate is required and must be RFC 4648 Base64-encoded DER");
  const auto end_entity = PathCertificate::parse(*der);
  if (!end_entity) return invalid_request("certificate is not a valid DER X.509 certificate");

  std::vector<PathCertificate> intermediates;
  for (const std::string& text : request.intermediates) {
    auto intermediate = PathCertificate::parse(decode_base64_der(text).value_or(Bytes()));
    if (!intermediate)
      return invalid_request(
          fmt::format("intermediate certificate {} is not valid Base64 DER X.509", intermediates.size()));
    intermediates.push_back(std::move(*intermediate));
  }
  return Presented{*end_entity, std::move(intermediates), summarise(*end_entity),
                   path_name(end_entity->original.subject_der())};
}

UnixTime unix_time(UtcTime time) {
  return std::max(std::chrono::floor<std::chrono::seconds>(time), UnixTime());
}

Task<Outcome<TrustedPath>> find_path(PathQuestion question, bool online) {
  if (!question.end_entity.supports_digital_signature())
    co_return std::unexpected("certificate KeyUsage does not permit digital signatures");
  if (online) co_return co_await find_path_fetching_issuers(std::move(question));
  co_return co_await find_path_offline(std::move(question));
}

ChainResult trusted_chain(const TrustedPath& path) {
  ChainResult chain{.trusted = true,
                    .status = "valid",
                    .depth = path.certificates.size() - 1,
                    .trust_anchor_subject = path_name(path.anchor.original.subject_der())};
  for (const PathCertificate& certificate : path.certificates)
    chain.certificates.push_back(path_name(certificate.original.subject_der()));
  return chain;
}

ChainResult untrusted_chain(const Presented& presented, UtcTime time, const std::string& reason) {
  const bool is_in_time = presented.summary.not_before <= time && time <= presented.summary.not_after;
  return {.status = is_in_time ? reason : "certificate is outside its validity period",
          .certificates = {presented.path_subject}};
}

}  // namespace
}  // namespace verification

using namespace verification;

VerificationDecision CertificateVerification::decision() const {
  if (!chain.trusted) return VerificationDecision::invalid;
  if (revocation.status == RevocationStatus::good) return VerificationDecision::valid;
  if (revocation.status == RevocationStatus::revoked) return VerificationDecision::revoked;
  return VerificationDecision::indeterminate;
}

Task<Result<CertificateVerification>> verify_certificate(VerifyCertificateRequest request,
                                                         std::shared_ptr<CertificateVerifier> verifier) {
  const bool is_known = is_trusted(co_await asio::this_coro::executor);
  const Permit slot(is_known ? verifier->known_slots : verifier->strangers_slots);
  if (!slot) co_return failure("verifier_busy", "certificate verifier is busy; retry later");

  auto presented = co_await compute([request] { return read_certificates(request); });
  if (!presented) co_return pass_on(presented);
  CertificateVerification result{.checked_at = request.check_at.value_or(system_time()),
                                 .certificate = presented->summary,
                                 .warnings = verifier->load_warnings};

  const auto path = co_await find_path(
      {presented->end_entity, presented->intermediates, verifier, unix_time(result.checked_at)},
      request.online);
  if (!path) {
    result.chain = untrusted_chain(*presented, result.checked_at, path.error());
    result.revocation.detail = "revocation was skipped because the certificate path is not trusted";
    co_return result;
  }

  result.chain = trusted_chain(*path);
  if (request.check_at) result.warnings.emplace_back(CHECKAT_WARNING);
  if (request.online)
    result.revocation = co_await check_revocation({presented->end_entity, path->first_issuer()});
  else
    result.revocation.detail = "online revocation checking was disabled by the request";
  co_return result;
}

}  // namespace vezuz_izev
