#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "foundation/bytes.hpp"
#include "foundation/crypto.hpp"
#include "foundation/result.hpp"
#include "foundation/secret.hpp"

// What the drivers and everybody above them say about tokens, certificates and signatures.
namespace vezuz_izev {

// Returned with every signature and compared before and after signing.
struct CertificateIdentity {
  std::string subject;
  std::string serial;
  std::string sha256_fingerprint;  // 64 upper-case hexadecimal digits

  bool operator==(const CertificateIdentity&) const = default;
};

// One usable certificate of a token, local or shared by a paired machine.
struct TokenCertificateEntry {
  std::string token_id;  // "viri:" + 64 lower-case hexadecimal digits
  std::string provider;
  std::string company_name;
  std::string display_name;
  std::optional<std::string> tax_code;
  std::string certificate_subject;
  std::string certificate_serial;
  std::string certificate_fingerprint;               // 64 upper-case hexadecimal digits
  std::optional<std::string> certificate_not_after;  // RFC 3339
  Bytes certificate_der;
  std::string status;                           // "ready" when it can sign
  std::optional<std::int64_t> quota_remaining;  // absent: unlimited

  // Only for a token of a paired machine.
  std::optional<std::string> active_from;
  std::optional<std::string> active_until;  // end of the share, RFC 3339
  std::optional<std::string> authentication_label;
  bool remote = false;

  bool operator==(const TokenCertificateEntry&) const = default;
};

struct TokenSignature {
  Bytes signature;  // RSA PKCS#1 v1.5
  std::string signer_subject;
  std::string signer_serial;
  std::string signer_fingerprint;
  std::string algorithm;  // "RSASSA-PKCS1-v1_5/SHA-256" or ".../SHA-1"

  CertificateIdentity signer() const { return {signer_subject, signer_serial, signer_fingerprint}; }
};

enum class VisualSignatureMode : std::uint8_t { automatic = 0, manual = 1 };

struct PdfSignJob {
  std::string signing_request_id;
  std::string signature_id;  // names the signature field
  std::string token_id;
  std::string file_name;
  Bytes pdf;
  SecretText pin;
  bool timestamp = false;
  bool efy_appearance = false;
  VisualSignatureMode visual_signature_mode = VisualSignatureMode::automatic;
};

struct SignedPdf {
  Bytes pdf;
  std::string company_name;
  std::uint32_t page_number = 0;  // from 1
  std::string field_name;
  CertificateIdentity certificate;
  std::string algorithm;  // "+RFC3161" appended when a timestamp was added
};

}  // namespace vezuz_izev
