#include "services/xades.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <bit>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev::services {
namespace {

using Fault = XmlFault::Kind;

constexpr CopyHabits HABITS{.empty_tags = EmptyTags::as_read};
constexpr SignatureSpelling DS{.prefix = "ds"};
constexpr DigestKind DIGEST = DigestKind::sha256;
constexpr std::size_t FEWEST_KEY_BITS = 2048;

constexpr std::string_view XADES_NS = "http://uri.etsi.org/01903/v1.3.2#";
constexpr std::string_view PROPERTIES_TYPE = "http://uri.etsi.org/01903#SignedProperties";

constexpr std::string_view SIGNED_PROPERTIES =
    R"(<xades:SignedProperties xmlns:ds="{ds}" xmlns:xades="{xades}" Id="SignedProperties-{id}">)"
    R"(<xades:SignedSignatureProperties><xades:SigningTime>{time}</xades:SigningTime>)"
    R"(<xades:SigningCertificateV2><xades:Cert><xades:CertDigest>)"
    R"(<ds:DigestMethod Algorithm="{method}"></ds:DigestMethod><ds:DigestValue>{certificate}</ds:DigestValue>)"
    R"(</xades:CertDigest></xades:Cert></xades:SigningCertificateV2></xades:SignedSignatureProperties>)"
    R"(<xades:SignedDataObjectProperties><xades:DataObjectFormat ObjectReference="#Reference-{id}">)"
    R"(<xades:MimeType>application/xml</xades:MimeType></xades:DataObjectFormat>)"
    R"(</xades:SignedDataObjectProperties></xades:SignedProperties>)";
constexpr std::string_view BEFORE_PROPERTIES =
    R"(<ds:Object><xades:QualifyingProperties xmlns:xades="{}" Target="#Signature-{}">)";
constexpr std::string_view BEHIND_PROPERTIES = "</xades:QualifyingProperties></ds:Object>";

constexpr std::string_view EMPTY_ROOT = "the XML root element cannot be empty";
constexpr std::string_view NOT_ONE_ROOT = "XML must contain exactly one complete root element";
constexpr std::string_view NOT_CANONICAL = "XML canonicalization failed";

constexpr XmlFaultWords FAULT_WORDS[] = {
    {Fault::doctype, "DTD and custom entities are not allowed"},
    {Fault::text_outside_root, "text is not allowed outside the XML root element"},
    {Fault::cdata_outside_root, "CDATA is not allowed outside the XML root element"},
    {Fault::unfinished, NOT_ONE_ROOT},
    {Fault::second_root, NOT_ONE_ROOT},
    {Fault::unknown_entity, NOT_CANONICAL},
    {Fault::bad_character_reference, NOT_CANONICAL},
    {Fault::bad_attribute, NOT_CANONICAL},
    {Fault::undeclared_prefix, NOT_CANONICAL, XmlFault::Place::attribute_name},
};

std::unexpected<ServiceError> invalid_xml(std::string_view message) {
  return failure("invalid_xml", std::string(message));
}

Result<XmlCopy> rewrite_xml_for_signing(std::string_view xml) {
  XmlCopier copier(xml, HABITS);
  while (copier.next_tag()) {
    if (copier.closes()) {
      if (copier.depth() == 1) copier.mark_signature();
      continue;
    }
    if (copier.depth() == 1 && copier.is_empty_tag()) return invalid_xml(EMPTY_ROOT);
    if (copier.local_name() == "Signature")
      return failure("existing_signature", "input XML already contains a Signature element");
    if (std::ranges::any_of(copier.attributes(), is_relative_namespace)) return invalid_xml(NOT_CANONICAL);
  }
  auto copy = copier.finish();
  if (copy) return std::move(*copy);
  const auto second_root = second_root_tag(xml, copy.error());
  if (second_root && second_root->kind == XmlEvent::Kind::empty_tag) return invalid_xml(EMPTY_ROOT);
  return invalid_xml(describe_xml_fault(copy.error(), FAULT_WORDS));
}

std::size_t bit_length(ByteView number) {
  return number.empty() ? 0
                        : 8 * (number.size() - 1) + static_cast<std::size_t>(std::bit_width(number.front()));
}

}  // namespace

Result<Certificate> check_xades_certificate(ByteView der) {
  auto certificate = Certificate::parse(der);
  if (!certificate) return failure("invalid_certificate", "selected certificate is not valid X.509 DER");
  if (!certificate->has_readable_key())
    return failure("invalid_certificate", "selected certificate public key could not be parsed");
  const auto key = certificate->rsa_public_key();
  if (!key)
    return failure("unsupported_certificate", "XAdES port 20005 currently requires an RSA certificate");
  if (bit_length(key->modulus) < FEWEST_KEY_BITS)
    return failure("weak_certificate_key", "RSA certificate key must be at least 2048 bits");
  return std::move(*certificate);
}

Result<PreparedXadesSignature> prepare_xades_signature(std::string_view xml, const Certificate& certificate,
                                                       UtcTime signing_time) {
  auto document = rewrite_xml_for_signing(xml);
  if (!document) return pass_on(document);

  const std::string id = hex_lower(random_uuid());
  std::string start_tag = signature_start_tag("Signature-" + id, DS);
  const std::string before_properties = fmt::format(BEFORE_PROPERTIES, XADES_NS, id);
  const std::string properties = fmt::format(
      SIGNED_PROPERTIES, fmt::arg("ds", XMLDSIG_NS), fmt::arg("xades", XADES_NS), fmt::arg("id", id),
      fmt::arg("time", rfc3339(signing_time, 0)), fmt::arg("method", SHA256_DIGEST),
      fmt::arg("certificate", base64(sha256(certificate.der()))));
  const auto document_digest = document->digest_document(DIGEST);
  const auto properties_digest = document->digest_part(DIGEST, start_tag + before_properties, properties);
  if (!document_digest || !properties_digest) return invalid_xml(NOT_CANONICAL);

  const SignedReference to_document{
      "", {ENVELOPED_SIGNATURE, C14N_10}, *document_digest, fmt::format(R"(Id="Reference-{}")", id)};
  const SignedReference to_properties{
      "#SignedProperties-" + id, {C14N_10}, *properties_digest, fmt::format(R"(Type="{}")", PROPERTIES_TYPE)};
  std::string signed_info = fmt::format(R"(<ds:SignedInfo xmlns:ds="{}">{}</ds:SignedInfo>)", XMLDSIG_NS,
                                        signed_info_content(DIGEST, {to_document, to_properties}, DS));
  auto digest = document->digest_part(DIGEST, start_tag, signed_info);
  if (!digest) return invalid_xml(NOT_CANONICAL);

  return PreparedXadesSignature{std::move(*document), std::move(start_tag), std::move(signed_info),
                                fmt::format("{}{}{}", before_properties, properties, BEHIND_PROPERTIES),
                                std::move(*digest)};
}

Result<std::string> finish_xades_signature(PreparedXadesSignature prepared, ByteView signature,
                                           const Certificate& certificate) {
  if (signature.empty()) return failure("invalid_signature", "USB token returned an empty signature");
  const SignerKey key{.certificate_base64 = base64(certificate.der())};
  return std::move(prepared.document)
      .with_signature(signature_element(
          {prepared.start_tag, prepared.signed_info, base64(signature), key, prepared.object}, DS));
}

}  // namespace vezuz_izev::services
