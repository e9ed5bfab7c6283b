#pragma once

#include <filesystem>

#include "async/async.hpp"
#include "foundation/result.hpp"
#include "foundation/time.hpp"

// Other people's certificates: do they lead to a root that this machine trusts, and have they been revoked?
namespace vezuz_izev {

// PEM files with trusted roots: one bundle, and every file of some directories.
struct TrustSources {
  std::optional<std::filesystem::path> bundle;
  std::vector<std::filesystem::path> directories;
};

// What SSL_CERT_FILE and SSL_CERT_DIR name; without them, the places where distributions keep their roots.
TrustSources system_trust_sources();

// The roots, read once, and room for four verifications at a time, strangers' apart. Loading never fails:
// what went wrong stands among the warnings of every verification.
struct CertificateVerifier;
std::shared_ptr<CertificateVerifier> load_trust_store(const TrustSources& sources);
std::shared_ptr<CertificateVerifier> load_system_trust_store();  // the same one for the whole run

struct VerifyCertificateRequest {
  std::string certificate;                 // DER in Base64, which may be broken into lines
  std::vector<std::string> intermediates;  // likewise; at most eight
  bool online = true;                      // missing issuers may be fetched, and revocation asked about
  std::optional<UtcTime> check_at;         // for the path only: revocation is always that of now
};

struct CertificateSummary {
  std::string subject;  // "C=VN, CN=Công ty A"
  std::string issuer;
  std::string serial_number;       // "00:a1:0f"
  std::string sha256_fingerprint;  // "9F:86:..."
  UtcTime not_before;
  UtcTime not_after;
  bool supports_digital_signature = false;
};

// Names stand here as RFC 4514 writes them: "CN=Công ty A,C=VN".
struct ChainResult {
  bool trusted = false;
  std::string status;     // "valid", or why not
  std::size_t depth = 0;  // the intermediates on the path
  std::optional<std::string> trust_anchor_subject;
  std::vector<std::string> certificates;  // from the end entity up, without the root
};

enum class RevocationStatus { good, revoked, unknown, not_checked };

// Of the end entity alone.
struct RevocationResult {
  RevocationStatus status = RevocationStatus::not_checked;
  std::optional<std::string> method;  // "ocsp" or "crl"
  std::optional<std::string> source;  // the address that answered
  std::optional<std::string> detail;
};

enum class VerificationDecision { valid, invalid, revoked, indeterminate };

struct CertificateVerification {
  UtcTime checked_at;
  CertificateSummary certificate;
  ChainResult chain;
  RevocationResult revocation;
  std::vector<std::string> warnings;

  VerificationDecision decision() const;  // valid only when the issuer has said "good"
};

// Fails with "verifier_busy", at once, or with "invalid_certificate_request". All that goes wrong on the path
// or the network is told in the verification. It has no time limit of its own; cancelling it frees its place
// and ends its work.
Task<Result<CertificateVerification>> verify_certificate(VerifyCertificateRequest request,
                                                         std::shared_ptr<CertificateVerifier> verifier);

}  // namespace vezuz_izev
