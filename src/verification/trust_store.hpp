#pragma once

#include <semaphore>

#include "verification/path_certificate.hpp"
#include "verification/verification.hpp"

namespace vezuz_izev {
namespace verification {

// A root, of which only name, key and name constraints count: its other extensions are gone from `x509`, and
// nobody asks for its dates or its signature.
using TrustAnchor = PathCertificate;

}  // namespace verification

struct CertificateVerifier {
  std::vector<verification::TrustAnchor> trust_anchors;  // in the order of their DER bytes
  std::vector<std::string> load_warnings;
  std::counting_semaphore<> strangers_slots{4}, known_slots{4};  // of verifications at a time
};

}  // namespace vezuz_izev
