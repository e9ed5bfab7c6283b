#include "dialect/signed_digest.hpp"

#include "foundation/text.hpp"

namespace vezuz_izev {

bool is_signed_with(const SelectedCertificate& chosen, const CertificateIdentity& signed_by) {
  return signed_by.serial == chosen.serial;
}

Result<> accept_signed_digest(const SignedDigest& answer, const SelectedCertificate& chosen) {
  if (!ascii_upper(answer.algorithm).contains("SHA-256"))
    return failure("invalid_signature", "USB token did not return an RSA/SHA-256 signature");
  if (!is_signed_with(chosen, answer.certificate))
    return failure("invalid_signature", "USB token changed certificate during signing");
  return {};
}

}  // namespace vezuz_izev
