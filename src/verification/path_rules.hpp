#pragma once

#include "verification/trust_store.hpp"

namespace vezuz_izev::verification {

// The end entity first, then each issuer. The anchor is no part of it.
using CandidatePath = std::vector<const PathCertificate*>;

// What RFC 5280 asks of a path beyond signatures, dates and linked names: who may issue, path lengths, name
// constraints, policies, critical extensions; and keys and digests of at least 112 bits' strength.
Outcome<> check_path_rules(const CandidatePath& path, const TrustAnchor& anchor);

}  // namespace vezuz_izev::verification
