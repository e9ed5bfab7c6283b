#include "foundation/der.hpp"
#include "verification/pem.hpp"
#include "verification/revocation.hpp"

namespace vezuz_izev::verification {
namespace {

using Crl = Owned<X509_CRL, X509_CRL_free>;

constexpr int LIST_EXTENSIONS[] = {NID_issuing_distribution_point, NID_authority_key_identifier,
                                   NID_crl_number, NID_issuer_alt_name};
constexpr int ENTRY_EXTENSIONS[] = {NID_crl_reason, NID_invalidity_date};

std::optional<ByteView> issuer_of(ByteView list) {
  auto parts = der::take(list, der::SEQUENCE);
  auto fields = parts ? der::take(*parts, der::SEQUENCE) : std::nullopt;
  if (!fields) return std::nullopt;
  der::take(*fields, der::INTEGER);   // the version, which the oldest do not tell
  der::take(*fields, der::SEQUENCE);  // how it is signed
  const auto issuer = der::take(*fields);
  return issuer ? std::optional(issuer->whole) : std::nullopt;
}

// Anybody on the way can put a list there for which OpenSSL needs seconds and hundreds of megabytes. So only
// the issuer's own is read.
Outcome<Crl> read_genuine_crl(ByteView list, const RevocationQuestion& question) {
  const auto issuer = issuer_of(list);
  if (!issuer) return std::unexpected("CRL parse error: unexpected data");
  if (name_key(*issuer) != question.end_entity.issuer)
    return std::unexpected("CRL issuer does not match certificate issuer");
  const auto forged = std::unexpected("CRL signature is invalid");
  if (!is_signed_with(question.issuer.key(), list)) return forged;
  Crl crl = decode<X509_CRL_free>(d2i_X509_CRL, list);
  if (!crl) return std::unexpected("CRL parse error: " + openssl_reason());
  // This also compares the two places that name the algorithm.
  if (X509_CRL_verify(crl.get(), question.issuer.key()) != 1) return forged;
  return crl;
}

Outcome<> check_usage(const X509_CRL* crl, const RevocationQuestion& question) {
  if (!question.issuer.key_usage_allows(KU_CRL_SIGN))
    return std::unexpected("CRL issuer KeyUsage does not include cRLSign (RFC 5280 §6.3.3(f))");
  if (!lies_between(question.now, X509_CRL_get0_lastUpdate(crl), X509_CRL_get0_nextUpdate(crl)))
    return std::unexpected("CRL validity window check failed");
  return {};
}

bool has_critical_beyond(const STACK_OF(X509_EXTENSION) * extensions, std::span<const int> understood) {
  for (int at = -1; (at = X509v3_get_ext_by_critical(extensions, 1, at)) >= 0;) {
    const int type = OBJ_obj2nid(X509_EXTENSION_get_object(X509v3_get_ext(extensions, at)));
    if (std::ranges::find(understood, type) == understood.end()) return true;
  }
  return false;
}

bool has_unknown_critical_extension(X509_CRL* crl) {
  const STACK_OF(X509_REVOKED)* const entries = X509_CRL_get_REVOKED(crl);
  for (int i = 0; i < sk_X509_REVOKED_num(entries); ++i)
    if (has_critical_beyond(X509_REVOKED_get0_extensions(sk_X509_REVOKED_value(entries, i)),
                            ENTRY_EXTENSIONS))
      return true;
  return has_critical_beyond(X509_CRL_get0_extensions(crl), LIST_EXTENSIONS);
}

bool names_point(const PathCertificate& certificate, const DIST_POINT_NAME* point) {
  const GENERAL_NAMES* const names = full_names(point);
  for (const auto& own : certificate.distribution_point_names())
    for (int i = 0; i < sk_GENERAL_NAME_num(names); ++i)
      if (GENERAL_NAME_cmp(own.get(), sk_GENERAL_NAME_value(names, i)) == 0) return true;
  return false;
}

Outcome<> check_scope(const X509_CRL* crl, const PathCertificate& certificate) {
  if (X509_CRL_get_ext_by_NID(crl, NID_issuing_distribution_point, -1) < 0) return {};
  const Owned<ISSUING_DIST_POINT, ISSUING_DIST_POINT_free> scope(static_cast<ISSUING_DIST_POINT*>(
      X509_CRL_get_ext_d2i(crl, NID_issuing_distribution_point, nullptr, nullptr)));
  if (!scope) return std::unexpected("CRL parse error: malformed issuing distribution point");
  if (scope->indirectCRL > 0)
    return std::unexpected("CRL declares indirectCRL=TRUE but no cRLIssuer certificate was provided");
  if (scope->onlysomereasons) return std::unexpected("CRL covers only some revocation reasons");
  const bool is_authority = (X509_get_extension_flags(certificate.x509.get()) & EXFLAG_CA) != 0;
  if (scope->onlyattr > 0 || (is_authority ? scope->onlyuser : scope->onlyCA) > 0)
    return std::unexpected("CRL does not cover this kind of certificate");
  if (scope->distpoint && !names_point(certificate, scope->distpoint))
    return std::unexpected("CRL belongs to another distribution point");
  return {};
}

// Lists travel over plain HTTP, where anybody can swap one for another of the same issuer. That a certificate
// is missing says something only of a list that would have to hold it.
Outcome<> check_coverage(X509_CRL* crl, const PathCertificate& certificate) {
  if (X509_CRL_get_ext_by_NID(crl, NID_delta_crl, -1) >= 0)
    return std::unexpected("delta CRL cannot be used without its base CRL");
  if (auto in_scope = check_scope(crl, certificate); !in_scope) return in_scope;
  if (has_unknown_critical_extension(crl)) return std::unexpected("CRL has an unhandled critical extension");
  return {};
}

}  // namespace

Outcome<RevocationStatus> check_crl(ByteView list, const RevocationQuestion& question) {
  std::optional<Bytes> unwrapped;
  if (as_text(list).starts_with("-----BEGIN")) {
    unwrapped = first_pem_content(as_text(list));
    if (!unwrapped) return std::unexpected("response is neither DER nor PEM");
    list = *unwrapped;
  }
  auto crl = read_genuine_crl(list, question);
  if (!crl) return pass_on(crl);
  if (auto usable = check_usage(crl->get(), question); !usable) return pass_on(usable);
  if (auto covered = check_coverage(crl->get(), question.end_entity); !covered) return pass_on(covered);

  const ASN1_INTEGER* const serial = X509_get0_serialNumber(question.end_entity.x509.get());
  return X509_CRL_get0_by_serial(crl->get(), nullptr, serial) == 0 ? RevocationStatus::good
                                                                   : RevocationStatus::revoked;
}

}  // namespace vezuz_izev::verification
