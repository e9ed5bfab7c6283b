#include "integrations/vnpt/certificates.hpp"

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::vnpt {
namespace {

constexpr CertificateChoiceRules CHOICE{
    .title = "VNPT-CA Plugin yêu cầu chọn chứng thư số",
    .content = "Chọn chứng thư công khai dùng cho phiên ký này.",
    .content_without_serial =
        "Serial VNPT yêu cầu hiện không có trên USB. Chọn chứng thư công khai dùng cho phiên ký này.",
    .serial_rule = SerialRule::preferred,
    .shared_tokens = false,
};

constexpr const char* DATE_FORMAT = "%b %e %H:%M:%S %Y +00:00";

// Pages of different ages read the same facts under different names.
Result<JsonObject> vnpt_certificate_object(const SelectedCertificate& selected) {
  const auto certificate = certificate_of(selected);
  if (!certificate || !certificate->not_before() || !certificate->not_after())
    return failure("invalid_certificate", "certificate DER is invalid");
  const std::string serial = certificate->serial();
  if (!equal_ignoring_ascii_case(serial, selected.serial))
    return failure("invalid_certificate", "selected certificate serial does not match the token");
  if (!certificate->has_readable_key()) return failure("invalid_certificate", "could not parse public key");

  const auto rsa_key = encoded_rsa_key(*certificate);
  const std::string issuer = name_text(certificate->issuer_name(), PLUG_IN_NAMES);
  const std::string subject = name_text(certificate->subject_name(), PLUG_IN_NAMES);
  return JsonObject{
      {"base64", selected.certificate_base64},
      {"certBase64", selected.certificate_base64},
      {"certificateBase64", selected.certificate_base64},
      {"issuer", issuer},
      {"issuerCN", first_common_name(certificate->issuer_name())},
      {"issuerDN", issuer},
      {"publicKeyBase64", rsa_key ? base64(rsa_key->modulus) : base64(certificate->public_key_der())},
      {"serial", serial},
      {"serialNumber", serial},
      {"subject", subject},
      {"subjectCN", first_common_name(certificate->subject_name())},
      {"subjectDN", subject},
      {"validFrom", format_utc(*certificate->not_before(), DATE_FORMAT)},
      {"validTo", format_utc(*certificate->not_after(), DATE_FORMAT)},
  };
}

Task<Result<std::vector<TokenCertificateEntry>>> list_vnpt_certificates(PageSession& page) {
  return page.exclusively(
      list_certificates(page.service(), page.origin(), page.cancellation(), CHOICE.shared_tokens));
}

}  // namespace

Task<Result<SelectedCertificate>> select_vnpt_certificate(PageSession& page, std::string serial) {
  return page.exclusively(
      select_certificate(CHOICE, page.service(), page.origin(), std::move(serial), page.cancellation()));
}

Task<Result<std::string>> carry_out(PageSession& page, CertificateObject command) {
  auto chosen = co_await select_vnpt_certificate(page, std::move(command.serial));
  if (!chosen) co_return pass_on(chosen);
  auto object = vnpt_certificate_object(*chosen);
  if (!object) co_return pass_on(object);
  co_return write_json(std::move(*object));
}

Task<Result<std::string>> carry_out(PageSession& page, CertificateList) {
  auto tokens = co_await list_vnpt_certificates(page);
  if (!tokens) co_return pass_on(tokens);
  JsonArray objects;
  for (const TokenCertificateEntry& entry : *tokens)
    if (auto object = vnpt_certificate_object(selected_certificate(entry)))
      objects.emplace_back(std::move(*object));
  co_return write_json(std::move(objects));
}

// Answered with a bare number, whatever happens.
Task<Result<std::string>> carry_out(PageSession& page, TokenReady) {
  const auto tokens = co_await list_vnpt_certificates(page);
  if (tokens) co_return "1";
  co_return tokens.error().code == "token_not_found" ? "8" : "11";
}

}  // namespace vezuz_izev::vnpt
