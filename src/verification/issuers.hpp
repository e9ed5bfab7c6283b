#pragma once

#include "verification/paths.hpp"

namespace vezuz_izev::verification {

struct PathQuestion {
  PathCertificate end_entity;
  std::vector<PathCertificate> intermediates;
  std::shared_ptr<const CertificateVerifier> verifier;
  UnixTime time;
};

// `find_trusted_path` on the blocking pool.
Task<Outcome<TrustedPath>> find_path_offline(PathQuestion question);

// The same, and where an issuer is missing it is fetched from where its certificate says.
Task<Outcome<TrustedPath>> find_path_fetching_issuers(PathQuestion question);

}  // namespace vezuz_izev::verification
