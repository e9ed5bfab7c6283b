#pragma once

#include "verification/trust_store.hpp"

namespace vezuz_izev::verification {

struct TrustedPath {
  std::vector<PathCertificate> certificates;  // the end entity first, up to the one that the anchor issued
  TrustAnchor anchor;

  const PathCertificate& first_issuer() const { return certificates.size() > 1 ? certificates[1] : anchor; }
};

// The first valid path of at most eight certificates, depth first and in the order of the intermediates; or
// what was wrong with the last one tried.
Outcome<TrustedPath> find_trusted_path(const PathCertificate& end_entity,
                                       std::span<const PathCertificate> intermediates,
                                       std::span<const TrustAnchor> trust_anchors, UnixTime time);

}  // namespace vezuz_izev::verification
