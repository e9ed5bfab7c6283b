#pragma once

#include <optional>

#include "foundation/certificate.hpp"
#include "foundation/crypto.hpp"

namespace vezuz_izev {

struct CmsOptions {
  std::optional<UtcTime> signing_time;  // absent: no signing-time attribute
  bool names_certificate_hash = false;  // signing-certificate-v2, which CAdES and PAdES ask for
};

// A CMS SignedData of one signer (RFC 5652), in two steps because the key lives elsewhere: have
// `digest_to_sign()` signed, then `build` the structure around that signature. Between the steps it can be
// kept for as long as needed.
class CmsSignedData {
 public:
  // The content stays outside; only its SHA-256 is needed.
  static CmsSignedData detached(const Certificate& signer, const Sha256& content_digest,
                                const CmsOptions& options);
  static CmsSignedData encapsulating(const Certificate& signer, Bytes content, const CmsOptions& options);

  // The SHA-256 of the signed attributes, to be signed with RSA PKCS#1 v1.5.
  const Sha256& digest_to_sign() const { return digest_to_sign_; }

  // The whole ContentInfo in DER. A timestamp token over the signature becomes an unsigned attribute.
  Bytes build(ByteView signature, ByteView timestamp_token = {}) const;

 private:
  CmsSignedData(const Certificate& signer, const Sha256& content_digest, const CmsOptions& options);

  Certificate signer_;
  std::optional<Bytes> content_;
  Bytes signed_attributes_;  // a SET OF
  Sha256 digest_to_sign_;
};

// Whether a structure of that kind names this signer, carries its certificate, and holds its signature of a
// content with this digest.
bool cms_is_signed_by(const Certificate& signer, ByteView structure, const Sha256& content_digest);

}  // namespace vezuz_izev
