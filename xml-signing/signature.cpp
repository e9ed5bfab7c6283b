#include "xml-signing/signature.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "foundation/xml.hpp"

namespace vezuz_izev {
namespace {

class Speller {
 public:
  explicit Speller(SignatureSpelling spelling) : spelling_(spelling) {}

  std::string name(std::string_view local_name) const {
    return fmt::format("{}{}{}", spelling_.prefix, spelling_.prefix.empty() ? "" : ":", local_name);
  }

  std::string element(std::string_view local_name, std::string_view content) const {
    return fmt::format("<{0}>{1}</{0}>", name(local_name), content);
  }

  std::string method(std::string_view local_name, std::string_view algorithm) const {
    if (spelling_.has_short_methods)
      return fmt::format(R"(<{} Algorithm="{}" />)", name(local_name), algorithm);
    return fmt::format(R"(<{0} Algorithm="{1}"></{0}>)", name(local_name), algorithm);
  }

 private:
  SignatureSpelling spelling_;
};

std::string reference_element(const SignedReference& reference, DigestKind kind, const Speller& spell) {
  std::string transforms;
  for (const auto transform : reference.transforms) transforms += spell.method("Transform", transform);
  return fmt::format(R"(<{0}{1}{2} URI="{3}">{4}{5}{6}</{0}>)", spell.name("Reference"),
                     reference.first_attribute.empty() ? "" : " ", reference.first_attribute,
                     escape_xml(reference.uri, "\"<"),
                     transforms.empty() ? "" : spell.element("Transforms", transforms),
                     spell.method("DigestMethod", kind == DigestKind::sha1 ? SHA1_DIGEST : SHA256_DIGEST),
                     spell.element("DigestValue", base64(reference.digest)));
}

// A certificate's name may hold what XML has no way to write, and would make the signed document unreadable.
std::string writable_name(std::string_view name, std::string_view escaped) {
  const std::string valid = valid_utf8(name);
  std::string writable;
  for (std::size_t at = 0; at < valid.size();) {
    const char32_t character = *next_character(valid, at);
    const bool is_control = character < ' ' && character != '\t' && character != '\n' && character != '\r';
    append_character(writable, is_control || character == 0xFFFE || character == 0xFFFF ? 0xFFFD : character);
  }
  return escape_xml(writable, escaped);
}

std::string key_info(const SignerKey& key, const Speller& spell) {
  std::string key_value, data;
  if (key.rsa)
    key_value = spell.element(
        "KeyValue", spell.element("RSAKeyValue", spell.element("Modulus", key.rsa->modulus_base64) +
                                                     spell.element("Exponent", key.rsa->exponent_base64)));
  if (key.issuer_serial)
    data += spell.element(
        "X509IssuerSerial",
        spell.element("X509IssuerName", writable_name(key.issuer_serial->issuer_name, key.escaped)) +
            spell.element("X509SerialNumber", key.issuer_serial->serial_decimal));
  if (key.subject_name)
    data += spell.element("X509SubjectName", writable_name(*key.subject_name, key.escaped));
  data += spell.element("X509Certificate", key.certificate_base64);
  return spell.element("KeyInfo", key_value + spell.element("X509Data", data));
}

}  // namespace

std::string signature_start_tag(std::string_view id, SignatureSpelling spelling) {
  return fmt::format(R"(<{} xmlns{}{}="{}"{}>)", Speller(spelling).name("Signature"),
                     spelling.prefix.empty() ? "" : ":", spelling.prefix, XMLDSIG_NS,
                     id.empty() ? "" : fmt::format(R"( Id="{}")", id));
}

std::string signed_info_content(DigestKind kind, std::initializer_list<SignedReference> references,
                                SignatureSpelling spelling) {
  const Speller spell(spelling);
  std::string content = spell.method("CanonicalizationMethod", C14N_10) +
                        spell.method("SignatureMethod", kind == DigestKind::sha1 ? RSA_SHA1 : RSA_SHA256);
  for (const auto& reference : references) content += reference_element(reference, kind, spell);
  return content;
}

std::string signature_element(const SignatureParts& parts, SignatureSpelling spelling) {
  const Speller spell(spelling);
  return fmt::format("{}{}{}{}{}</{}>", parts.start_tag, parts.signed_info,
                     spell.element("SignatureValue", parts.value_base64), key_info(parts.key, spell),
                     parts.object, spell.name("Signature"));
}

}  // namespace vezuz_izev
