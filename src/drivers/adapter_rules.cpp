#include "drivers/adapter_rules.hpp"

#include <fmt/format.h>

#include "drivers/tax_code.hpp"
#include "foundation/certificate.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

// With a numeric offset, as peers and stored lists have always had it.
std::string rfc3339_with_offset(UtcTime time) {
  std::string text = rfc3339(time, 0);
  text.pop_back();
  return text + "+00:00";
}

// The end of validity, as it will be read from the entry; nothing when it is over.
std::optional<std::string> end_of_validity(const Certificate& certificate, UtcTime now) {
  const auto not_after = certificate.not_after();
  if (!not_after) return std::nullopt;
  std::string text = rfc3339_with_offset(*not_after);
  const auto read_back = parse_rfc3339(text);
  if (!read_back || *read_back <= now) return std::nullopt;
  return text;
}

}  // namespace

ServiceError blocking_worker_error(std::string_view what_happened) {
  return {"internal_error", fmt::format("blocking signer worker failed: {}", what_happened)};
}

DriverCertificate driver_certificate(const std::string& name_space, const Certificate& certificate) {
  const std::string authority = certification_authority(certificate);
  const std::string holder = certificate.subject_common_name().value_or(authority);
  const std::string subject = certificate.subject();
  const std::string fingerprint = certificate.sha256_fingerprint();
  return {.token_id = name_space + ":" + ascii_lower(fingerprint),
          .provider = authority,
          .display_name = holder,
          .label = authority + " · " + holder,
          .subject = subject,
          .serial = certificate.serial(),
          .fingerprint = fingerprint,
          .certificate_der = certificate.der(),
          .tax_code = extract_tax_code(subject)};
}

std::optional<TokenCertificateEntry> driver_certificate_entry(DriverCertificate driver, UtcTime now) {
  const auto certificate = Certificate::parse(driver.certificate_der);
  if (!certificate) return std::nullopt;
  auto not_after = end_of_validity(*certificate, now);
  if (!not_after) return std::nullopt;

  return TokenCertificateEntry{
      .token_id = std::move(driver.token_id),
      .provider = std::move(driver.provider),
      .company_name = std::move(driver.display_name),
      .display_name = std::move(driver.label),
      .tax_code = driver.tax_code ? std::move(driver.tax_code) : extract_tax_code(certificate->subject()),
      .certificate_subject = std::move(driver.subject),
      .certificate_serial = std::move(driver.serial),
      .certificate_fingerprint = std::move(driver.fingerprint),
      .certificate_not_after = std::move(not_after),
      .certificate_der = std::move(driver.certificate_der),
      .status = "ready"};
}

Result<DriverCertificate> find_valid_local_certificate(const std::vector<DriverCertificate>& certificates,
                                                       std::string_view token_id, UtcTime now) {
  for (const DriverCertificate& candidate : certificates) {
    if (candidate.token_id != token_id) continue;
    const auto certificate = Certificate::parse(candidate.certificate_der);
    const auto not_after = certificate ? certificate->not_after() : std::nullopt;
    if (not_after && *not_after > now) return candidate;
  }
  return failure("token_not_found", "local token certificate was not found or has expired");
}

PdfSignatureOptions viri_legacy_pdf_appearance(std::string field_name, const DriverCertificate& certificate,
                                               bool efy_appearance, VisualSignatureMode visual_signature_mode,
                                               UtcTime now) {
  PdfSignatureOptions options;
  options.field_name = std::move(field_name);
  options.signer_name = certificate.display_name;
  options.reason = "Digitally signed by " + certificate.display_name;
  options.appearance_text = "DIGITALLY SIGNED";
  options.signing_time = now;
  options.contents_reserve = 16384;
  options.place_visible_rectangle = visual_signature_mode != VisualSignatureMode::manual;
  if (efy_appearance) {
    options.rectangle = PdfRectangle{.x = 20, .y = 0, .width = 210, .height = 35};
    options.field_name = "Signature1";
    options.reason = "";
    options.contents_reserve = 32768;
    options.pkcs7_detached = true;
  }
  return options;
}

Result<TokenSignature> expect_single_signature(Result<std::vector<TokenSignature>> signatures) {
  if (!signatures) return pass_on(signatures);
  if (signatures->size() != 1)
    return failure("signing_failed", "token driver returned an unexpected number of signatures");
  return std::move(signatures->front());
}

}  // namespace vezuz_izev
