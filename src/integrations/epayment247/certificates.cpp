#include "integrations/epayment247/certificates.hpp"

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "integrations/epayment247/replies.hpp"

namespace vezuz_izev::epayment247 {
namespace {

// No rule for origins: the handshake has turned the others away.
constexpr CertificateChoiceRules CHOICE{
    .title = "EPayment247 yêu cầu chọn chứng thư số",
    .content = "Chọn chứng thư công khai dùng cho phiên ký này.",
    .content_without_serial =
        "Chứng thư EPayment247 yêu cầu hiện không có trên USB. Chọn chứng thư công khai dùng cho phiên ký "
        "này.",
    .serial_rule = SerialRule::preferred,
    .shared_tokens = false,
};

constexpr const char* DATE_FORMAT = "%d/%m/%Y %H:%M:%S";

Result<EpaymentCertificate> check_epayment247_certificate(SelectedCertificate selected) {
  auto x509 = certificate_of(selected);
  if (!x509) return failure(UNUSABLE_CERTIFICATE, "certificate is invalid");
  if (!x509->has_readable_key()) return failure(UNUSABLE_CERTIFICATE, "certificate RSA key is invalid");
  if (!x509->rsa_public_key()) return failure(UNUSABLE_CERTIFICATE, "certificate key must be RSA");
  if (!x509->not_before() || !x509->not_after())
    return failure(UNUSABLE_CERTIFICATE, "certificate time is invalid");
  return EpaymentCertificate{std::move(selected), std::move(*x509)};
}

}  // namespace

Task<Result<EpaymentCertificate>> select_epayment247_certificate(PageSession& page, std::string serial) {
  auto selected = co_await page.exclusively(
      select_certificate(CHOICE, page.service(), page.origin(), std::move(serial), page.cancellation()));
  if (!selected) co_return pass_on(selected);
  co_return check_epayment247_certificate(std::move(*selected));
}

std::string epayment247_certificate_json(const EpaymentCertificate& certificate) {
  const Certificate& x509 = certificate.x509;
  return write_json(JsonObject{
      {"base64", certificate.selected.certificate_base64},
      {"issuerCN", first_common_name(x509.issuer_name())},
      {"keybase64", base64(x509.public_key_der())},
      {"serial", without_leading_zeros(x509.serial())},
      {"subjectCN", first_common_name(x509.subject_name())},
      {"vaildTo", format_local(*x509.not_after(), DATE_FORMAT)},  // so the pages spell it
      {"validFrom", format_local(*x509.not_before(), DATE_FORMAT)},
  });
}

}  // namespace vezuz_izev::epayment247
