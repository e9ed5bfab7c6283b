#pragma once

#include "signing/certificate_choice.hpp"
#include "signing/results.hpp"

namespace vezuz_izev {

// Whether this is a SHA-256 signature by the certificate that the document will name. Between the choice and
// the signature a token may have been exchanged, and a paired machine may answer anything.
Result<> accept_signed_digest(const SignedDigest& answer, const SelectedCertificate& chosen);

}  // namespace vezuz_izev
