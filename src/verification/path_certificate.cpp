#include "verification/path_certificate.hpp"

#include "foundation/der.hpp"

namespace vezuz_izev::verification {
namespace {

bool openssl_reads_in_names(const der::Value& value) {
  if (value.tag == V_ASN1_VISIBLESTRING) return false;
  if (value.tag != V_ASN1_UTF8STRING && value.tag != V_ASN1_BMPSTRING) return true;
  const int form = value.tag == V_ASN1_BMPSTRING ? MBSTRING_BMP : MBSTRING_UTF8;
  return value.content.empty() ||
         ASN1_mbstring_copy(nullptr, value.content.data(), static_cast<int>(value.content.size()), form,
                            B_ASN1_UTF8STRING) > 0;
}

// People's certificates hold VisibleStrings and broken UTF-8 in their names, for which OpenSSL refuses the
// whole. As T61Strings it takes any bytes.
Bytes with_readable_names(const Certificate& certificate) {
  Bytes copy = certificate.der();
  for (ByteView name : {certificate.issuer_der(), certificate.subject_der()})
    for (ByteView relative_names = der::take(name)->content; !relative_names.empty();)
      for (ByteView attributes = der::take(relative_names)->content; !attributes.empty();) {
        ByteView attribute = der::take(attributes)->content;
        der::take(attribute);  // its type
        const der::Value value = *der::take(attribute);
        if (!openssl_reads_in_names(value))
          copy[static_cast<std::size_t>(value.whole.data() - certificate.der().data())] = V_ASN1_T61STRING;
      }
  return copy;
}

// OpenSSL ends a path at a self-issued certificate unless its key identifiers say that another key signed it.
// Whether that is so is for the signature to tell.
void keep_from_ending_paths(X509* certificate) {
  const Owned<ASN1_OCTET_STRING, ASN1_OCTET_STRING_free> own(ASN1_OCTET_STRING_new());
  const Owned<AUTHORITY_KEYID, AUTHORITY_KEYID_free> other(AUTHORITY_KEYID_new());
  if (!own || !other) throw std::bad_alloc();
  other->keyid = ASN1_OCTET_STRING_new();
  ASN1_STRING_set(own.get(), "own", -1);
  ASN1_STRING_set(other->keyid, "other", -1);
  X509_add1_ext_i2d(certificate, NID_subject_key_identifier, own.get(), 0, X509V3_ADD_REPLACE);
  X509_add1_ext_i2d(certificate, NID_authority_key_identifier, other.get(), 0, X509V3_ADD_REPLACE);
}

}  // namespace

Outcome<PathCertificate> PathCertificate::parse(ByteView der) {
  const auto original = Certificate::parse(der);
  if (!original) return std::unexpected("not a DER X.509 certificate");
  const std::shared_ptr<X509> x509 = decode<X509_free>(d2i_X509, with_readable_names(*original));
  if (!x509) return std::unexpected(openssl_reason());
  const auto not_before = read_time(X509_get0_notBefore(x509.get()));
  const auto not_after = read_time(X509_get0_notAfter(x509.get()));
  if (!not_before || !not_after) return std::unexpected("impossible validity dates");

  if (X509_NAME_cmp(X509_get_subject_name(x509.get()), X509_get_issuer_name(x509.get())) == 0)
    keep_from_ending_paths(x509.get());
  const NameKey issuer = name_key(original->issuer_der());
  return PathCertificate{.original = *original,
                         .x509 = x509,
                         .subject = name_key(original->subject_der()),
                         .issuer = issuer,
                         .issuer_and_serial = sha256(joined({issuer, original->serial_der()})),
                         .not_before = *not_before,
                         .not_after = *not_after};
}

bool PathCertificate::is_signed_by(const PathCertificate& signer) const {
  const X509_ALGOR* algorithm = nullptr;
  X509_get0_signature(nullptr, &algorithm, x509.get());
  return X509_ALGOR_cmp(algorithm, X509_get0_tbs_sigalg(x509.get())) == 0 &&
         is_signed_with(signer.key(), original.der());
}

bool PathCertificate::supports_digital_signature() const {
  constexpr int ABSENT = -1, DIGITAL_SIGNATURE = 0, NON_REPUDIATION = 1;
  int presence = 0;
  const Owned<ASN1_BIT_STRING, ASN1_BIT_STRING_free> usage(
      static_cast<ASN1_BIT_STRING*>(X509_get_ext_d2i(x509.get(), NID_key_usage, &presence, nullptr)));
  if (!usage) return presence == ABSENT;  // else it is there twice, or cannot be read
  return ASN1_BIT_STRING_get_bit(usage.get(), DIGITAL_SIGNATURE) ||
         ASN1_BIT_STRING_get_bit(usage.get(), NON_REPUDIATION);
}

std::vector<Owned<GENERAL_NAME, GENERAL_NAME_free>> PathCertificate::distribution_point_names() const {
  std::vector<Owned<GENERAL_NAME, GENERAL_NAME_free>> names;
  for (const auto& points : extensions<CRL_DIST_POINTS, CRL_DIST_POINTS_free>(NID_crl_distribution_points))
    for (int i = 0; i < sk_DIST_POINT_num(points.get()); ++i) {
      GENERAL_NAMES* const full = full_names(sk_DIST_POINT_value(points.get(), i)->distpoint);
      while (sk_GENERAL_NAME_num(full) > 0) names.emplace_back(sk_GENERAL_NAME_shift(full));
    }
  return names;
}

}  // namespace vezuz_izev::verification
