#pragma once

#include "foundation/certificate.hpp"
#include "viri-token/secure_channel.hpp"

// The certificates and keys that a token holds.
namespace vezuz_izev {

struct CardCertificate {
  Certificate certificate;

  // Upper-case hexadecimal without leading zeros, "0" for zero, as PKCS#11 callers want it. The agent itself
  // hands on certificate.serial().
  std::string serial_number;
  std::string subject;
  std::string sha1_thumbprint;     // 40 upper-case digits
  std::string sha256_fingerprint;  // 64 upper-case digits

  std::string label;             // as the token names it; may be empty
  Bytes identifier;              // shared with the private key
  bool has_private_key = false;  // without one it can be shown, not used

  const Bytes& der() const { return certificate.der(); }
};

// A SHA-256 fingerprint, SHA-1 thumbprint or serial number as people write it, in the form that is compared:
// upper-case digits, without "0x", spaces, '-' and ':'.
TokenResult<std::string> parse_certificate_id(std::string_view text);

// A certificate and the key that fits it.
struct CardKeyPair {
  CardCertificate certificate;
  std::uint16_t key_file = 0;
};

// All certificates, in the order of the token's directory.
TokenResult<std::vector<CardCertificate>> read_card_certificates(SecureChannel& channel);

// The first certificate that the identifier names; nothing when this token has none.
TokenResult<std::optional<CardKeyPair>> enumerate_card_certificates(SecureChannel& channel,
                                                                    const std::string& certificate_id);

}  // namespace vezuz_izev
