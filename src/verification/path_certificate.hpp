#pragma once

#include <expected>

#include "foundation/certificate.hpp"
#include "verification/names.hpp"
#include "verification/openssl.hpp"

namespace vezuz_izev::verification {

// What could not be done, in words for the page.
template <class T = void>
using Outcome = std::expected<T, std::string>;

// A certificate, ready to stand in a path. Cheap to copy.
struct PathCertificate {
  static Outcome<PathCertificate> parse(ByteView der);

  bool is_self_issued() const { return subject == issuer; }
  bool is_valid_at(UnixTime time) const { return not_before <= time && time <= not_after; }
  bool is_signed_by(const PathCertificate& signer) const;
  bool supports_digital_signature() const;
  bool key_usage_allows(std::uint32_t usage) const { return (X509_get_key_usage(x509.get()) & usage) != 0; }

  EVP_PKEY* key() const { return X509_get0_pubkey(x509.get()); }  // none for a kind that is not known
  ByteView key_bits() const { return content_of(X509_get0_pubkey_bitstr(x509.get())); }

  // Where its revocation lists are, as far as that is said by full names.
  std::vector<Owned<GENERAL_NAME, GENERAL_NAME_free>> distribution_point_names() const;

  // The extensions of one type that can be read, in their order.
  template <class T, auto free>
  std::vector<Owned<T, free>> extensions(int type) const {
    std::vector<Owned<T, free>> found;
    for (int at = -1; (at = X509_get_ext_by_NID(x509.get(), type, at)) >= 0;)
      if (void* value = X509V3_EXT_d2i(X509_get_ext(x509.get(), at)))
        found.emplace_back(static_cast<T*>(value));
    return found;
  }

  Certificate original;

  // For OpenSSL's eyes, and changed where it would refuse or misread the original. Its signature is void.
  std::shared_ptr<X509> x509;

  NameKey subject, issuer;
  Sha256 issuer_and_serial;
  UnixTime not_before, not_after;
};

}  // namespace vezuz_izev::verification
