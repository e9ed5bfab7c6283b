#pragma once

#include "signing/certificate_choice.hpp"
#include "signing/results.hpp"

namespace vezuz_izev {

// Between the choice and the signature a token may have been exchanged, and a paired machine may answer
// anything.
bool is_signed_with(const SelectedCertificate& chosen, const CertificateIdentity& signed_by);

// Whether this is a SHA-256 signature by the certificate that the document will name.
Result<> accept_signed_digest(const SignedDigest& answer, const SelectedCertificate& chosen);

}  // namespace vezuz_izev
