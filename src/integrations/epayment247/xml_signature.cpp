#include "integrations/epayment247/xml_signature.hpp"

#include "dialect/certificate_facts.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "integrations/epayment247/replies.hpp"
#include "signing/certificate_serial.hpp"

namespace vezuz_izev::epayment247 {
namespace {

using Fault = XmlFault::Kind;

constexpr CopyHabits HABITS{
    .declaration = Declaration::dropped,
    .comments = Kept::no,
    .instructions = Kept::no,
    .cdata = Cdata::as_text,
    .empty_tags = EmptyTags::opened,
    .start_tags = StartTags::tidied,
};
constexpr SignatureSpelling SPELLING{.has_short_methods = true};
constexpr std::string_view SHA256_WITH_RSA = "1.2.840.113549.1.1.11";

constexpr std::string_view NOT_UTF8 = "XML must be UTF-8";
constexpr std::string_view NOT_ONE_ROOT = "XML must contain exactly one document root";
constexpr std::string_view NOT_CANONICAL = "XML canonicalization failed";

constexpr XmlFaultWords FAULT_WORDS[] = {
    {Fault::not_utf8, NOT_UTF8},
    {Fault::bad_attribute, "XML attribute is invalid"},
    {Fault::unfinished, NOT_ONE_ROOT},
    {Fault::second_root, NOT_ONE_ROOT},
    {Fault::text_outside_root, NOT_ONE_ROOT},
    {Fault::cdata_outside_root, NOT_ONE_ROOT},
    {Fault::unknown_entity, NOT_CANONICAL},
    {Fault::bad_character_reference, NOT_CANONICAL},
    {Fault::undeclared_prefix, NOT_CANONICAL},
    {std::nullopt, "XML is malformed"},
};

std::unexpected<ServiceError> bad_input(std::string_view message) {
  return failure(BAD_INPUT, std::string(message));
}

Result<XmlCopy> copy_for_signing(std::string_view xml, std::optional<std::string_view> id) {
  XmlCopier copier(xml, HABITS);
  std::size_t elements_with_id = 0;
  bool root_has_end_tag = false;
  while (copier.next_tag()) {
    if (copier.opens() && id && copier.first_id() == id) {
      copier.mark_reference(XmlCopier::Inherited::repeated);
      ++elements_with_id;
    }
    if (copier.closes() && copier.depth() == 1) {
      copier.mark_signature();
      root_has_end_tag = !copier.is_empty_tag();
    }
  }
  auto copy = copier.finish();
  if (!copy) return bad_input(describe_xml_fault(copy.error(), FAULT_WORDS));
  if (id && elements_with_id == 0) return bad_input("requested XML reference was not found");
  if (elements_with_id > 1) return bad_input("requested XML reference is not unique");
  if (!root_has_end_tag) return bad_input("XML root closing element is missing");
  return std::move(*copy);
}

// The plug-in takes SHA-256 only where the certificate's own authority has.
DigestKind digest_kind(Function function, const Certificate& certificate) {
  const bool is_modern =
      function == Function::sign_xml && certificate.signature_algorithm() == SHA256_WITH_RSA;
  return is_modern ? DigestKind::sha256 : DigestKind::sha1;
}

SignerKey signer_key(Function function, const Certificate& certificate) {
  SignerKey key{.certificate_base64 = base64(certificate.der())};
  if (function == Function::sign_xml) {
    key.issuer_serial = {name_text(certificate.issuer_name(), CUSTOMS_NAMES),
                         decimal_certificate_serial(certificate.serial()).value_or("0")};
  } else {
    const RsaPublicKey rsa = encoded_rsa_key(certificate).value();
    key.rsa = {base64(rsa.modulus), base64(rsa.exponent)};
    key.subject_name = name_text(certificate.subject_name(), CUSTOMS_NAMES);
  }
  return key;
}

}  // namespace

Result<PreparedXml> prepare_epayment247_xml(std::string_view xml, std::string_view uri, Function function,
                                            const Certificate& certificate) {
  if (!is_utf8(xml)) return bad_input(NOT_UTF8);
  if (xml.empty() || mentions_doctype_or_entity(xml))
    return bad_input("XML is empty or contains a DTD/entity");
  if (!uri.empty() && !uri.starts_with('#')) return bad_input("uri must be empty or a #Id reference");
  auto document = copy_for_signing(xml, uri.empty() ? std::nullopt : std::optional(uri.substr(1)));
  if (!document) return pass_on(document);

  const DigestKind kind = digest_kind(function, certificate);
  const auto content = uri.empty() ? document->digest_document(kind) : document->digest_reference(kind);
  if (!content) return bad_input(NOT_CANONICAL);
  const SignedReference reference{std::string(uri), {ENVELOPED_SIGNATURE}, *content};
  std::string signed_info =
      "<SignedInfo>" + signed_info_content(kind, {reference}, SPELLING) + "</SignedInfo>";
  auto digest = document->digest_part(kind, signature_start_tag(), signed_info);
  if (!digest) return bad_input(NOT_CANONICAL);
  return PreparedXml{std::move(*document), std::move(signed_info), signer_key(function, certificate), kind,
                     std::move(*digest)};
}

std::string finish_epayment247_xml(PreparedXml prepared, ByteView signature) {
  return std::move(prepared.document)
      .with_signature(signature_element(
          {signature_start_tag(), prepared.signed_info, base64(signature), std::move(prepared.key)},
          SPELLING));
}

}  // namespace vezuz_izev::epayment247
