#include "integrations/efy_com_vn/xml_signature.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "foundation/rsa_key.hpp"
#include "integrations/efy_com_vn/replies.hpp"
#include "settings/settings.hpp"
#include "signing/signing.hpp"
#include "xml-signing/xml_signing.hpp"

namespace vezuz_izev::efy_com_vn {
namespace {

using Kind = XmlFault::Kind;
using Place = XmlFault::Place;

constexpr CopyHabits HABITS{
    .declaration = Declaration::replaced, .comments = Kept::no, .cdata = Cdata::as_text};

constexpr std::string_view XML_SPECIALS = "&<>\"";

constexpr char OTHER_ROOT[] = "NodeSign root differs from XML root";
constexpr char NOT_ONE_TARGET[] = "XML must contain exactly one NodeSign element";

constexpr XmlFaultWords WORDS[] = {
    {Kind::unknown_entity, "attribute value is invalid", Place::attribute_value},
    {Kind::unknown_entity, "custom XML entities are not allowed"},
    {Kind::bad_character_reference, "namespace value is invalid", Place::namespace_value},
    {Kind::bad_character_reference, "attribute value is invalid", Place::attribute_value},
    {Kind::bad_character_reference, "XML character reference is invalid"},
    {Kind::bad_attribute, "XML attribute is invalid"},
    {Kind::undeclared_prefix, "attribute namespace prefix is not declared", Place::attribute_name},
    {Kind::unfinished, NOT_ONE_TARGET},
    {Kind::second_root, NOT_ONE_TARGET},
};

constexpr char OBJECT[] =
    R"(<Object><SignatureProperties Id="{}" xmlns=""><SignatureProperty Target="#{}">)"
    R"(<SigningTime xmlns="{}">{}</SigningTime></SignatureProperty></SignatureProperties></Object>)";

// A document with all of its signature that does not depend on who signs.
struct PreparedEfyXml {
  XmlCopy copy;
  std::string start_tag;
  std::string signed_info;
  std::string object;
  Bytes signed_info_digest;
};

std::unexpected<ServiceError> invalid_xml(const XmlFault& fault) {
  return failure("INVALID_XML", describe_xml_fault(fault, WORDS));
}

Result<XmlCopy> rewrite_efy_document(std::string_view xml, std::span<const std::string> node_sign) {
  XmlCopier copier(xml, HABITS);
  std::size_t targets = 0;
  while (copier.next_tag()) {
    if (copier.depth() == 1 && copier.name() != node_sign.front())
      return failure("INVALID_SIGN_PATH", OTHER_ROOT);
    if (copier.closes() && copier.path_is(node_sign)) {
      copier.mark_signature();
      ++targets;
    }
  }
  auto copy = copier.finish();
  if (!copy) {
    const auto second_root = second_root_tag(xml, copy.error());
    if (second_root && second_root->name != node_sign.front())
      return failure("INVALID_SIGN_PATH", OTHER_ROOT);
    return invalid_xml(copy.error());
  }
  if (targets != 1) return failure("INVALID_XML", NOT_ONE_TARGET);
  return std::move(*copy);
}

// The portal expects it in canonical form, with the prefixes that it inherits declared again.
XmlResult<std::string> build_efy_signed_info(const XmlCopy& copy) {
  auto digest = copy.digest_document(DigestKind::sha256);
  if (!digest) return pass_on(digest);
  std::string declarations;
  for (const auto& [prefix, uri] : copy.namespaces_at_signature())
    if (!prefix.empty() && prefix != "xml")
      declarations += fmt::format(R"( xmlns:{}="{}")", prefix, escape_xml(uri, XML_SPECIALS));
  const SignedReference whole_document{
      .uri = "", .transforms = {ENVELOPED_SIGNATURE}, .digest = std::move(*digest)};
  return canonical_xml(fmt::format(R"(<SignedInfo xmlns="{}"{}>{}</SignedInfo>)", XMLDSIG_NS, declarations,
                                   signed_info_content(DigestKind::sha256, {whole_document})));
}

// Local time under a "Z" that is not true, as the plug-in writes it.
std::string signing_time(std::string date_sign) {
  std::ranges::replace(date_sign, ' ', 'T');
  return date_sign + 'Z';
}

Result<PreparedEfyXml> build_prepared_efy_xml(const EfyXmlSignRequest& request) {
  auto copy = rewrite_efy_document(as_text(request.xml), request.node_sign);
  if (!copy) return pass_on(copy);
  auto signed_info = build_efy_signed_info(*copy);
  if (!signed_info) return invalid_xml(signed_info.error());

  const std::string id = free_xml_id(copy->text(), "sigid");
  std::string start_tag = signature_start_tag(id);
  auto digest = copy->digest_part(DigestKind::sha256, start_tag, *signed_info);
  if (!digest) return invalid_xml(digest.error());

  std::string object =
      fmt::format(OBJECT, free_xml_id(copy->text(), "proid"), id, settings::EFY_SIGNING_TIME_NAMESPACE,
                  signing_time(request.filing.date_sign));
  // A date may hold white space that XML has no way to write, such as a form feed.
  if (auto readable = copy->canonical_part(start_tag, object); !readable)
    return invalid_xml(readable.error());
  return PreparedEfyXml{std::move(*copy), std::move(start_tag), std::move(*signed_info), std::move(object),
                        std::move(*digest)};
}

Result<> verify_efy_signature(ByteView digest, std::string_view value_base64,
                              const Certificate& certificate) {
  const auto value = decode_base64(value_base64);
  if (!value) return failure("INVALID_SIGNATURE", "Chữ ký trả về không hợp lệ");
  const auto key = certificate.rsa_public_key();
  if (!key || !is_usable_key(*key)) return failure("INVALID_CERTIFICATE", "RSA public key is invalid");
  if (value->size() != key->modulus.size() || !certificate.verifies(DigestKind::sha256, digest, *value))
    return failure("INVALID_SIGNATURE", "signature verification failed");
  return {};
}

Result<std::string> sign_efy_xml(PreparedEfyXml prepared, std::string_view value_base64, const Filing& filing,
                                 const EfyCertificateInfo& signer) {
  auto verified = verify_efy_signature(prepared.signed_info_digest, value_base64, signer.certificate);
  if (!verified) return pass_on(verified);
  const SignerKey key{.rsa = {{base64(signer.key.modulus), base64(signer.key.exponent)}},
                      .subject_name = signer.subject,
                      .certificate_base64 = signer.selected.certificate_base64,
                      .escaped = XML_SPECIALS};
  const std::string signature =
      signature_element({prepared.start_tag, prepared.signed_info, value_base64, key, prepared.object});
  const std::string document = std::move(prepared.copy).with_signature(signature);
  return efy_sign_reply(filing, as_bytes(document), signer, CertificateInReply::no);
}

}  // namespace

Task<Result<std::string>> carry_out(PageSession& page, EfyXmlSignRequest request) {
  const Filing filing = request.filing;
  auto prepared =
      co_await run_blocking([request = std::move(request)] { return build_prepared_efy_xml(request); });
  if (!prepared) co_return pass_on(prepared);
  auto signer = co_await select_signer(page, filing, "selected certificate changed during signing");
  if (!signer) co_return pass_on(signer);

  const Bytes& digest = prepared->signed_info_digest;
  Caller caller = page.caller(fmt::format("efy:{}:{}", filing.id_session, hex_upper(digest)),
                              fmt::format("Ký hồ sơ BHXH {} · MST {}", excerpt(filing.name), filing.tax_code),
                              signer->selected.token_id);
  auto signature = co_await page.exclusively(sign_digest(std::move(caller), base64(digest)));
  if (!signature) co_return pass_on(signature);
  if (auto same = check_signer(signature->certificate, *signer); !same) co_return pass_on(same);

  co_return co_await run_blocking([prepared = std::move(*prepared),
                                   value = std::move(signature->signature_base64), filing,
                                   signer = std::move(*signer)]() mutable {
    return sign_efy_xml(std::move(prepared), value, filing, signer);
  });
}

}  // namespace vezuz_izev::efy_com_vn
