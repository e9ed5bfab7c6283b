#pragma once

#include <memory>
#include <optional>
#include <string>

#include "foundation/bytes.hpp"
#include "foundation/time.hpp"

struct x509_st;

namespace vezuz_izev {

enum class DigestKind { sha1, sha256 };

// An X.509 certificate read once; copies share it.
class Certificate {
 public:
  static std::optional<Certificate> parse(ByteView der);  // nothing may follow the certificate

  const Bytes& der() const { return der_; }

  // Relative names in the certificate's order: "CN=Công ty A, O=A + OU=B"; "OID(1.2.3)=..." where no short
  // name exists.
  std::string subject() const;
  std::string issuer() const;
  std::optional<std::string> subject_common_name() const;
  std::optional<std::string> issuer_common_name() const;

  // The INTEGER's content octets in upper-case hexadecimal, a leading 00 included.
  std::string serial() const;
  std::string sha256_fingerprint() const;  // 64 upper-case digits

  std::optional<UtcTime> not_before() const;
  std::optional<UtcTime> not_after() const;

  // Encoded as in the certificate, for structures that name the signer.
  Bytes issuer_der() const;
  Bytes serial_der() const;
  Bytes public_key_der() const;  // SubjectPublicKeyInfo

  // The RSA modulus' length in bytes; 0 for another kind of key.
  std::size_t rsa_modulus_size() const;

  // True when `signature` is this key's RSA PKCS#1 v1.5 signature of `digest`.
  bool verifies(DigestKind kind, ByteView digest, ByteView signature) const;

  x509_st* openssl() const { return certificate_.get(); }

 private:
  std::shared_ptr<x509_st> certificate_;
  Bytes der_;
};

}  // namespace vezuz_izev
