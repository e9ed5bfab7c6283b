#include <openssl/ocsp.h>

#include "foundation/der.hpp"
#include "verification/revocation.hpp"

namespace vezuz_izev::verification {
namespace {

constexpr std::string_view SHA1_ALGORITHM = "1.3.14.3.2.26";

// An answer carries the certificates of one or two, and has room for thousands.
constexpr int MOST_RESPONDERS = 16;

bool is_named_as_responder(const PathCertificate& certificate, const OCSP_BASICRESP* response) {
  const ASN1_OCTET_STRING* key_hash = nullptr;
  const X509_NAME* name = nullptr;
  OCSP_resp_get0_id(response, &key_hash, &name);
  if (name) return name_key(encode(i2d_X509_NAME, name)) == certificate.subject;
  return key_hash && std::ranges::equal(content_of(key_hash), sha1(certificate.key_bits()));
}

Outcome<> check_signature(const OCSP_BASICRESP* response, const PathCertificate& responder) {
  if (ASN1_item_verify(ASN1_ITEM_rptr(OCSP_RESPDATA), OCSP_resp_get0_tbs_sigalg(response),
                       OCSP_resp_get0_signature(response), OCSP_resp_get0_respdata(response),
                       responder.key()) != 1)
    return std::unexpected("OCSP response signature is invalid");
  return {};
}

Outcome<> check_ocsp_signing(const PathCertificate& delegate) {
  const auto usages = delegate.extensions<EXTENDED_KEY_USAGE, EXTENDED_KEY_USAGE_free>(NID_ext_key_usage);
  if (usages.empty() && X509_get_ext_by_NID(delegate.x509.get(), NID_ext_key_usage, -1) >= 0)
    return std::unexpected("delegated OCSP responder cert ExtendedKeyUsage extension is malformed");
  for (const auto& list : usages)
    for (int i = 0; i < sk_ASN1_OBJECT_num(list.get()); ++i)
      if (OBJ_obj2nid(sk_ASN1_OBJECT_value(list.get(), i)) == NID_OCSP_sign) return {};
  return std::unexpected("delegated OCSP responder cert lacks id-kp-OCSPSigning Extended Key Usage");
}

Outcome<> check_delegate(const OCSP_BASICRESP* response, const PathCertificate& delegate,
                         const PathCertificate& issuer) {
  if (delegate.issuer != issuer.subject)
    return std::unexpected("delegated OCSP responder cert was not issued by the certificate's CA");
  if (!delegate.is_signed_by(issuer))
    return std::unexpected("CA signature on delegated OCSP responder cert is invalid");
  if (auto may_sign = check_ocsp_signing(delegate); !may_sign) return may_sign;
  const auto produced_at = read_time(OCSP_resp_get0_produced_at(response));
  if (!produced_at || !delegate.is_valid_at(*produced_at))
    return std::unexpected(
        "delegated OCSP responder cert validity does not include the response's producedAt");
  return check_signature(response, delegate);
}

// Several certificates may bear the responder's name. One must do; else the first one's fault is told.
Outcome<> check_responder(const OCSP_BASICRESP* response, const PathCertificate& issuer) {
  std::optional<Outcome<>> first;
  if (is_named_as_responder(issuer, response)) first = check_signature(response, issuer);
  if (first && *first) return {};

  const STACK_OF(X509)* const carried = OCSP_resp_get0_certs(response);
  for (int i = 0; i < std::min(sk_X509_num(carried), MOST_RESPONDERS); ++i) {
    const auto delegate = PathCertificate::parse(encode<X509>(i2d_X509, sk_X509_value(carried, i)));
    if (!delegate || !is_named_as_responder(*delegate, response)) continue;
    auto checked = check_delegate(response, *delegate, issuer);
    if (checked) return {};
    if (!first) first = std::move(checked);
  }
  return first.value_or(std::unexpected("OCSP ResponderId does not match the expected issuer identity"));
}

bool is_digest_of(const ASN1_OCTET_STRING* claimed, const EVP_MD* kind, ByteView data) {
  std::array<std::uint8_t, EVP_MAX_MD_SIZE> digest{};
  unsigned size = 0;
  return EVP_Digest(data.data(), data.size(), digest.data(), &size, kind, nullptr) == 1 &&
         std::ranges::equal(content_of(claimed), ByteView(digest).first(size));
}

bool speaks_of(const OCSP_SINGLERESP* entry, const RevocationQuestion& question) {
  ASN1_OCTET_STRING *name_hash = nullptr, *key_hash = nullptr;
  ASN1_OBJECT* algorithm = nullptr;
  ASN1_INTEGER* serial = nullptr;
  OCSP_id_get0_info(&name_hash, &algorithm, &key_hash, &serial,
                    const_cast<OCSP_CERTID*>(OCSP_SINGLERESP_get0_id(entry)));
  const EVP_MD* const kind = EVP_get_digestbyobj(algorithm);
  return kind && ASN1_INTEGER_cmp(serial, X509_get0_serialNumber(question.end_entity.x509.get())) == 0 &&
         is_digest_of(name_hash, kind, question.issuer.original.subject_der()) &&
         is_digest_of(key_hash, kind, question.issuer.key_bits());
}

Outcome<RevocationStatus> read_status(OCSP_SINGLERESP* entry, UnixTime now) {
  ASN1_GENERALIZEDTIME *this_update = nullptr, *next_update = nullptr;
  const int status = OCSP_single_get0_status(entry, nullptr, nullptr, &this_update, &next_update);
  if (!lies_between(now, this_update, next_update))
    return std::unexpected("OCSP response is stale or has no nextUpdate");
  if (status == V_OCSP_CERTSTATUS_GOOD) return RevocationStatus::good;
  if (status == V_OCSP_CERTSTATUS_REVOKED) return RevocationStatus::revoked;
  return std::unexpected("OCSP responder returned unknown status");
}

}  // namespace

// Without a nonce: most responders hand out answers that were signed beforehand.
Bytes build_ocsp_request(const RevocationQuestion& question) {
  using der::sequence;
  const Bytes certificate_id = sequence({sequence({der::object_identifier(SHA1_ALGORITHM), der::null()}),
                                         der::octet_string(sha1(question.issuer.original.subject_der())),
                                         der::octet_string(sha1(question.issuer.key_bits())),
                                         question.end_entity.original.serial_der()});
  const Bytes request_list = sequence({sequence({certificate_id})});
  return sequence({sequence({request_list})});
}

Outcome<RevocationStatus> check_ocsp_response(ByteView response, const RevocationQuestion& question) {
  const auto envelope = decode<OCSP_RESPONSE_free>(d2i_OCSP_RESPONSE, response);
  if (!envelope) return std::unexpected("OCSP response parse error: " + openssl_reason());
  const Owned<OCSP_BASICRESP, OCSP_BASICRESP_free> basic(OCSP_response_get1_basic(envelope.get()));
  if (OCSP_response_status(envelope.get()) != OCSP_RESPONSE_STATUS_SUCCESSFUL || !basic)
    return std::unexpected("OCSP response is structurally invalid (malformed per RFC 6960)");
  if (auto responder = check_responder(basic.get(), question.issuer); !responder) return pass_on(responder);

  for (int i = 0; i < OCSP_resp_count(basic.get()); ++i)
    if (OCSP_SINGLERESP* entry = OCSP_resp_get0(basic.get(), i); speaks_of(entry, question))
      return read_status(entry, question.now);
  return std::unexpected("OCSP CertID issuer hashes do not match the expected issuer");
}

}  // namespace vezuz_izev::verification
