#include "dialect/signed_digest.hpp"

#include "foundation/text.hpp"

namespace vezuz_izev {

Result<> accept_signed_digest(const SignedDigest& answer, const SelectedCertificate& chosen) {
  if (!ascii_upper(answer.algorithm).contains("SHA-256"))
    return failure("invalid_signature", "USB token did not return an RSA/SHA-256 signature");
  if (answer.certificate.serial != chosen.serial)
    return failure("invalid_signature", "USB token changed certificate during signing");
  return {};
}

}  // namespace vezuz_izev
