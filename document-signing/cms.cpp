#include "document-signing/cms.hpp"

#include <algorithm>

#include "foundation/der.hpp"

namespace vezuz_izev {
namespace {

constexpr std::string_view DATA = "1.2.840.113549.1.7.1";
constexpr std::string_view SIGNED_DATA = "1.2.840.113549.1.7.2";
constexpr std::string_view SHA_256 = "2.16.840.1.101.3.4.2.1";
constexpr std::string_view RSA_ENCRYPTION = "1.2.840.113549.1.1.1";

constexpr std::string_view CONTENT_TYPE = "1.2.840.113549.1.9.3";
constexpr std::string_view MESSAGE_DIGEST = "1.2.840.113549.1.9.4";
constexpr std::string_view SIGNING_TIME = "1.2.840.113549.1.9.5";
constexpr std::string_view SIGNING_CERTIFICATE_V2 = "1.2.840.113549.1.9.16.2.47";
constexpr std::string_view SIGNATURE_TIMESTAMP = "1.2.840.113549.1.9.16.2.14";

Bytes attribute(std::string_view type, ByteView value) {
  return der::sequence({der::object_identifier(type), der::set_of({copy_bytes(value)})});
}

// The hash algorithm is SHA-256, the default, which DER leaves out.
Bytes signing_certificate(const Certificate& signer) {
  const Bytes certificate_hash = der::octet_string(sha256(signer.der()));
  const Bytes issuer = der::sequence({der::explicit_tag(4, {signer.issuer_der()})});
  const Bytes issuer_and_serial = der::sequence({issuer, signer.serial_der()});
  return der::sequence({der::sequence({der::sequence({certificate_hash, issuer_and_serial})})});
}

Bytes signed_attributes(const Certificate& signer, const Sha256& content_digest, const CmsOptions& options) {
  std::vector<Bytes> attributes;
  attributes.push_back(attribute(CONTENT_TYPE, der::object_identifier(DATA)));
  attributes.push_back(attribute(MESSAGE_DIGEST, der::octet_string(content_digest)));
  if (options.signing_time) attributes.push_back(attribute(SIGNING_TIME, der::time(*options.signing_time)));
  if (options.names_certificate_hash)
    attributes.push_back(attribute(SIGNING_CERTIFICATE_V2, signing_certificate(signer)));
  return der::set_of(std::move(attributes));
}

Bytes identifier_of(const Certificate& signer) {
  return der::sequence({signer.issuer_der(), signer.serial_der()});
}

// What stands inside the next value with this tag; empty when there is none.
ByteView inside_next(ByteView& values, std::uint8_t tag) {
  while (const auto value = der::take(values))
    if (value->tag == tag) return value->content;
  return {};
}

bool contains(ByteView values, ByteView wanted) {
  while (const auto value = der::take(values))
    if (std::ranges::equal(value->whole, wanted)) return true;
  return false;
}

}  // namespace

CmsSignedData::CmsSignedData(const Certificate& signer, const Sha256& content_digest,
                             const CmsOptions& options)
    : signer_(signer),
      signed_attributes_(signed_attributes(signer, content_digest, options)),
      digest_to_sign_(sha256(signed_attributes_)) {}

CmsSignedData CmsSignedData::detached(const Certificate& signer, const Sha256& content_digest,
                                      const CmsOptions& options) {
  return {signer, content_digest, options};
}

CmsSignedData CmsSignedData::encapsulating(const Certificate& signer, Bytes content,
                                           const CmsOptions& options) {
  CmsSignedData structure(signer, sha256(content), options);
  structure.content_ = std::move(content);
  return structure;
}

Bytes CmsSignedData::build(ByteView signature, ByteView timestamp_token) const {
  const Bytes version = der::integer(1);
  const Bytes digest_algorithm = der::sequence({der::object_identifier(SHA_256)});
  const Bytes signature_algorithm = der::sequence({der::object_identifier(RSA_ENCRYPTION), der::null()});

  // The signature covers the attributes as a SET; in their place they carry the tag [0].
  const Bytes attributes = der::implicit_tag(0, signed_attributes_);
  const Bytes unsigned_attributes =
      timestamp_token.empty()
          ? Bytes()
          : der::implicit_tag(1, der::set_of({attribute(SIGNATURE_TIMESTAMP, timestamp_token)}));
  const Bytes signer_info =
      der::sequence({version, identifier_of(signer_), digest_algorithm, attributes, signature_algorithm,
                     der::octet_string(signature), unsigned_attributes});

  const Bytes content = content_ ? der::explicit_tag(0, {der::octet_string(*content_)}) : Bytes();
  const Bytes signed_data = der::sequence(
      {version, der::set_of({digest_algorithm}), der::sequence({der::object_identifier(DATA), content}),
       der::explicit_tag(0, {signer_.der()}), der::set_of({signer_info})});
  return der::sequence({der::object_identifier(SIGNED_DATA), der::explicit_tag(0, {signed_data})});
}

// By our own hand, because OpenSSL refuses some people's certificates.
bool cms_is_signed_by(const Certificate& signer, ByteView structure, const Sha256& content_digest) {
  ByteView content_info = inside_next(structure, der::SEQUENCE);
  ByteView content = inside_next(content_info, der::CONTEXT);
  ByteView signed_data = inside_next(content, der::SEQUENCE);
  const ByteView certificates = inside_next(signed_data, der::CONTEXT);
  ByteView signer_infos = inside_next(signed_data, der::SET);
  ByteView signer_info = inside_next(signer_infos, der::SEQUENCE);
  const bool names_signer = contains(signer_info, identifier_of(signer));
  const ByteView attributes = inside_next(signer_info, der::CONTEXT);
  const ByteView signature = inside_next(signer_info, der::OCTET_STRING);
  return names_signer && contains(certificates, signer.der()) &&
         contains(attributes, attribute(MESSAGE_DIGEST, der::octet_string(content_digest))) &&
         signer.verifies(DigestKind::sha256, sha256(der::value(der::SET, {attributes})), signature);
}

}  // namespace vezuz_izev
