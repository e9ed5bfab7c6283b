#pragma once

#include "dialect/dialect.hpp"
#include "integrations/efy_com_vn/requests.hpp"

namespace vezuz_izev::efy_com_vn {

// The chosen certificate, and its facts in the portal's forms.
struct EfyCertificateInfo {
  SelectedCertificate selected;
  Certificate certificate;
  RsaPublicKey key;  // as the certificate encodes it, with a leading zero octet
  std::string issuer;
  std::string issuer_common_name;
  std::string subject;
  std::string subject_common_name;
  std::string tax_code;    // empty when the subject names none
  std::string valid_from;  // Vietnamese time, without seconds: "2024-05-02 08:30.000"
  std::string valid_to;
};

// A blank serial asks for none. Only an RSA certificate passes.
Task<Result<EfyCertificateInfo>> select_efy_certificate(PageSession& page, std::string serial);

// The certificate whose serial and tax code the filing names. A filing without a serial names none, and fails
// with `other_serial` before a signature is spent on it.
Task<Result<EfyCertificateInfo>> select_signer(PageSession& page, const Filing& filing,
                                               const char* other_serial);

Result<> check_signer(const CertificateIdentity& signed_by, const EfyCertificateInfo& chosen);

}  // namespace vezuz_izev::efy_com_vn
