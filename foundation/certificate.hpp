#pragma once

#include <memory>
#include <optional>
#include <string>

#include "foundation/bytes.hpp"
#include "foundation/distinguished_name.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

enum class DigestKind { sha1, sha256 };

// Big-endian and without leading zeros, so that zero is empty.
struct RsaPublicKey {
  Bytes modulus;
  Bytes exponent;
};

// An X.509 certificate read once; copies share it. It is read by our own hand: OpenSSL refuses the whole
// certificate for a VisibleString or broken UTF-8 in a name, and people's tokens hold such names.
class Certificate {
 public:
  static std::optional<Certificate> parse(ByteView der);  // nothing may follow the certificate

  const Bytes& der() const;

  const DistinguishedName& subject_name() const;
  const DistinguishedName& issuer_name() const;

  // Names in the usual style: "C=VN, O=Công ty A, CN=Công ty A, UID=MST:0101234567".
  std::string subject() const;
  std::string issuer() const;
  std::optional<std::string> subject_common_name() const;
  std::optional<std::string> issuer_common_name() const;

  // The INTEGER's content octets in upper-case hexadecimal, a leading 00 included.
  std::string serial() const;
  std::string sha256_fingerprint() const;   // 64 upper-case digits
  std::string signature_algorithm() const;  // how its authority signed it: "1.2.840.113549.1.1.11"

  std::optional<UtcTime> not_before() const;
  std::optional<UtcTime> not_after() const;

  // Whole values as they stand in the certificate, for structures that name the signer. They last as long as
  // the certificate or a copy of it.
  ByteView subject_der() const;
  ByteView issuer_der() const;
  ByteView serial_der() const;
  ByteView public_key_der() const;  // SubjectPublicKeyInfo

  bool has_readable_key() const;  // of whatever kind

  // The RSA modulus' length in bytes; 0 for another kind of key.
  std::size_t rsa_modulus_size() const;
  std::optional<RsaPublicKey> rsa_public_key() const;

  // True when `signature` is this key's RSA PKCS#1 v1.5 signature of `digest`.
  bool verifies(DigestKind kind, ByteView digest, ByteView signature) const;

 private:
  struct Contents;
  std::shared_ptr<const Contents> contents_;
};

}  // namespace vezuz_izev
