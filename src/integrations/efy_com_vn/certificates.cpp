#include "integrations/efy_com_vn/certificates.hpp"

#include <algorithm>

#include "foundation/text.hpp"
#include "signing/certificate_serial.hpp"

namespace vezuz_izev::efy_com_vn {
namespace {

constexpr CertificateChoiceRules CHOICE{
    .title = "EFY-eBHXH yêu cầu chọn chứng thư số",
    .content = "Chọn chứng thư công khai dùng để ký hồ sơ bảo hiểm xã hội.",
};

constexpr const char* DATE_FORMAT = "%Y-%m-%d %H:%M.000";

// Narrower than the drivers' rule: one marker only, and a branch behind a hyphen is no part of the code.
std::string tax_code_in(std::string_view subject) {
  constexpr std::string_view MARKER = "MST:";
  const std::size_t marker = subject.find(MARKER);
  if (marker == subject.npos) return "";
  subject.remove_prefix(marker + MARKER.size());
  return {subject.begin(), std::ranges::find_if_not(subject, is_ascii_digit)};
}

bool has_serial(const Certificate& certificate, std::string_view serial) {
  return normalize_hex_serial(certificate.serial()) == normalize_hex_serial(serial);
}

Result<EfyCertificateInfo> check_efy_certificate(SelectedCertificate selected) {
  const auto certificate = certificate_of(selected);
  if (!certificate) return failure("INVALID_CERTIFICATE", "certificate DER is invalid");
  if (!has_serial(*certificate, selected.serial))
    return failure("CERTIFICATE_MISMATCH", "certificate serial differs from selected token");
  if (!certificate->has_readable_key()) return failure("INVALID_CERTIFICATE", "public key is invalid");
  auto key = encoded_rsa_key(*certificate);
  if (!key) return failure("UNSUPPORTED_CERTIFICATE", "EFY requires an RSA certificate");
  const auto from = certificate->not_before(), to = certificate->not_after();
  if (!from || !to) return failure("INVALID_CERTIFICATE", "certificate date is invalid");

  const std::string subject = name_text(certificate->subject_name(), PLUG_IN_NAMES);
  return EfyCertificateInfo{.selected = std::move(selected),
                            .certificate = *certificate,
                            .key = std::move(*key),
                            .issuer = name_text(certificate->issuer_name(), PLUG_IN_NAMES),
                            .issuer_common_name = leading_common_name(certificate->issuer_name()),
                            .subject = subject,
                            .subject_common_name = leading_common_name(certificate->subject_name()),
                            .tax_code = tax_code_in(subject),
                            .valid_from = format_vietnam_time(*from, DATE_FORMAT),
                            .valid_to = format_vietnam_time(*to, DATE_FORMAT)};
}

}  // namespace

Task<Result<EfyCertificateInfo>> select_efy_certificate(PageSession& page, std::string serial) {
  auto selected = co_await page.exclusively(
      select_certificate(CHOICE, page.service(), page.origin(), std::move(serial), page.cancellation()));
  if (!selected) co_return pass_on(selected);
  co_return check_efy_certificate(std::move(*selected));
}

Task<Result<EfyCertificateInfo>> select_signer(PageSession& page, const Filing& filing,
                                               const char* other_serial) {
  auto signer = co_await select_efy_certificate(page, filing.serial_number);
  if (!signer) co_return pass_on(signer);
  if (!signer->tax_code.empty() && signer->tax_code != filing.tax_code)
    co_return failure("TAX_CODE_MISMATCH", "Mã số thuế không khớp chứng thư số");
  if (!has_serial(signer->certificate, filing.serial_number))
    co_return failure("CERTIFICATE_MISMATCH", other_serial);
  co_return signer;
}

Result<> check_signer(const CertificateIdentity& signed_by, const EfyCertificateInfo& chosen) {
  if (is_signed_with(chosen.selected, signed_by)) return {};
  return failure("CERTIFICATE_MISMATCH", "Chứng thư số đã thay đổi trong lúc ký");
}

}  // namespace vezuz_izev::efy_com_vn
