#include "integrations/ct_hub/certificates.hpp"

#include "dialect/certificate_facts.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev::ct_hub {
namespace {

constexpr std::size_t PEM_LINE = 64;

// Windows line ends, and none behind the last line.
std::string pem_text(const Certificate& certificate) {
  const std::string text = base64(certificate.der());
  std::string pem = "-----BEGIN CERTIFICATE-----\r\n";
  for (std::size_t at = 0; at < text.size(); at += PEM_LINE) pem.append(text, at, PEM_LINE).append("\r\n");
  return pem + "-----END CERTIFICATE-----";
}

std::string format_ct_hub_date(std::optional<UtcTime> time) {
  return time ? format_vietnam_time(*time, "%Y-%m-%d %H:%M:%S") : "";
}

// Pages know these keys, misspelt as they are, and "valid" as false whatever the dates say.
JsonObject ct_hub_certificate(const Certificate& certificate) {
  return {{"serinumber", certificate.serial()},
          {"subjectDN", name_text(certificate.subject_name(), PLUG_IN_NAMES)},
          {"issuedDN", name_text(certificate.issuer_name(), PLUG_IN_NAMES)},
          {"pemCert", pem_text(certificate)},
          {"valid", false},
          {"validFrom", format_ct_hub_date(certificate.not_before())},
          {"validTo", format_ct_hub_date(certificate.not_after())},
          {"error", nullptr}};
}

}  // namespace

Task<Outcome<std::string>> handle_get_cert(Caller caller, std::string) {
  auto tokens = co_await list_certificates(*caller.service, caller.origin, *caller.cancellation);
  if (!tokens) co_return map_service_error(std::move(tokens.error()));

  JsonArray records;
  for (const TokenCertificateEntry& entry : *tokens) {
    const auto certificate = Certificate::parse(entry.certificate_der);
    if (!certificate) co_return refuse("certificate is not valid X.509");
    records.emplace_back(ct_hub_certificate(*certificate));
  }
  co_return write_ct_hub_envelope({SUCCEEDED, "SUCCESS", std::move(records)});
}

}  // namespace vezuz_izev::ct_hub
