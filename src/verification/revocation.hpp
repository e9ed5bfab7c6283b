#pragma once

#include "verification/path_certificate.hpp"
#include "verification/verification.hpp"

namespace vezuz_izev::verification {

// Has this certificate, whose path is trusted, been revoked by now?
struct RevocationQuestion {
  PathCertificate end_entity;
  PathCertificate issuer;
  UnixTime now;  // when the answer is judged; `check_revocation` sets it for each one
};

// Asks the certificate's OCSP responders and then reads its lists, up to the first clear answer. Without one
// the status is unknown, and the detail tells of every attempt.
Task<RevocationResult> check_revocation(RevocationQuestion question);

Bytes build_ocsp_request(const RevocationQuestion& question);

// What a server has sent: good, revoked, or why it is no answer.
Outcome<RevocationStatus> check_ocsp_response(ByteView response, const RevocationQuestion& question);
Outcome<RevocationStatus> check_crl(ByteView list, const RevocationQuestion& question);  // DER or PEM

}  // namespace vezuz_izev::verification
