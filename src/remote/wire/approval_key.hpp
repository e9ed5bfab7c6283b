#pragma once

#include "foundation/bytes.hpp"
#include "foundation/secret.hpp"

// The keys with which a requester proves itself and approves operations: ECDSA on P-256 with SHA-256.
namespace vezuz_izev::remote {

class ApprovalKey {
 public:
  static ApprovalKey generate();
  explicit ApprovalKey(SecretBytes scalar);  // 32 bytes, big-endian, above 0 and below the group's order

  const Bytes& public_key() const { return public_key_; }  // 0x04, X, Y

  // DER in Base64URL. The nonce is that of RFC 6979, so a transcript always gets the same signature.
  std::string sign_transcript(ByteView transcript) const;

 private:
  SecretBytes scalar_;
  Bytes public_key_;
};

bool is_uncompressed_point(ByteView public_key);  // by its form only

// False also for a key that is no point of the curve and for a signature that is not strict DER.
bool verify_approval_signature(ByteView public_key, ByteView transcript, ByteView signature);

}  // namespace vezuz_izev::remote
