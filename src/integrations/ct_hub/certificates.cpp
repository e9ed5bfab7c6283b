#include "integrations/ct_hub/certificates.hpp"

#include "dialect/certificate_facts.hpp"
#include "foundation/encoding.hpp"
#include "signing/permissions.hpp"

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

Task<Result<std::vector<TokenCertificateEntry>>> list_candidates(const Caller& caller) {
  SigningService& service = *caller.service;
  auto origin = co_await confirm_website_pairing(service, caller.origin, *caller.cancellation);
  if (!origin) co_return pass_on(origin);

  auto tokens = co_await refresh_token_list(service);
  if (!tokens) co_return pass_on(tokens);
  std::erase_if(*tokens, [&](const TokenCertificateEntry& entry) {
    return !token_is_eligible(service, *origin, 1, entry) || entry.certificate_der.empty();
  });
  if (tokens->empty()) co_return failure("token_not_found", "no USB token certificate is available");
  co_return tokens;
}

}  // namespace

Task<Outcome<std::string>> handle_get_cert(Caller caller, std::string) {
  auto candidates = co_await list_candidates(caller);
  if (!candidates) co_return map_service_error(std::move(candidates.error()));

  JsonArray records;
  for (const TokenCertificateEntry& entry : *candidates) {
    const auto certificate = Certificate::parse(entry.certificate_der);
    if (!certificate) co_return refuse("certificate is not valid X.509");
    records.emplace_back(ct_hub_certificate(*certificate));
  }
  co_return write_ct_hub_envelope({SUCCEEDED, "SUCCESS", std::move(records)});
}

}  // namespace vezuz_izev::ct_hub
