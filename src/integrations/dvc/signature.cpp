#include "integrations/dvc/signature.hpp"

#include <fmt/format.h>

#include "dialect/certificate_facts.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev::dvc {
namespace {

constexpr std::string_view EXCLUSIVE_C14N = "http://www.w3.org/2001/10/xml-exc-c14n#WithComments";
constexpr std::string_view XPATH_FILTER = "http://www.w3.org/2002/06/xmldsig-filter2";
constexpr std::string_view DEFAULT_PREFIX_LIST =
    R"(<InclusiveNamespaces xmlns="http://www.w3.org/2001/10/xml-exc-c14n#" PrefixList="#default">)"
    "</InclusiveNamespaces>";

// Both templates are written in canonical form.
constexpr std::string_view TIME_PROPERTY =
    R"(<SignatureProperty Id="TimeSignature" Target="signatureProperties">)"
    "<DateTimeStamp>{}</DateTimeStamp></SignatureProperty>";

constexpr std::string_view SIGNED_INFO =
    R"(<SignedInfo><CanonicalizationMethod Algorithm="{c14n}">{prefixes}</CanonicalizationMethod>)"
    R"(<SignatureMethod Algorithm="{rsa}"></SignatureMethod>)"
    R"(<Reference URI=""><Transforms>)"
    R"(<Transform Algorithm="{filter}"><XPath xmlns="{filter}" Filter="intersect">//{name}</XPath></Transform>)"
    R"(<Transform Algorithm="{c14n}">{prefixes}</Transform></Transforms>)"
    R"(<DigestMethod Algorithm="{sha256}"></DigestMethod><DigestValue>{data}</DigestValue></Reference>)"
    R"(<Reference URI="#TimeSignature">)"
    R"(<DigestMethod Algorithm="{sha256}"></DigestMethod><DigestValue>{time}</DigestValue></Reference>)"
    "</SignedInfo>";

// Cut out, an element of the signature declares the signature's namespace, and none of the document's.
Sha256 digest_own_element(std::string element) {
  element.insert(element.find_first_of(" >"), fmt::format(R"( xmlns="{}")", XMLDSIG_NS));
  return sha256(as_bytes(element));
}

// An attribute such as xsi:nil stays, although its prefix is declared on the root.
Result<Sha256> digest_data_element(std::string_view element) {
  const auto canonical = canonical_xml(element, XmlComments::kept, UndeclaredPrefixes::passed);
  if (!canonical) return failure("invalid_xml", "XML canonicalization failed");
  return sha256(as_bytes(*canonical));
}

}  // namespace

Result<PreparedTaxPortalSignature> prepare_tax_portal_signature(NormalizedXml xml, UtcTime now) {
  auto data_digest = digest_data_element(xml.copy.reference_text());
  if (!data_digest) return pass_on(data_digest);
  std::string time_stamp = format_vietnam_time(now, "%d%m%Y%H%M%S");
  const Sha256 time_digest = digest_own_element(fmt::format(TIME_PROPERTY, time_stamp));

  using fmt::arg;
  std::string signed_info = fmt::format(
      SIGNED_INFO, arg("c14n", EXCLUSIVE_C14N), arg("prefixes", DEFAULT_PREFIX_LIST), arg("rsa", RSA_SHA256),
      arg("filter", XPATH_FILTER), arg("name", xml.data_name), arg("sha256", SHA256_DIGEST),
      arg("data", base64(*data_digest)), arg("time", base64(time_digest)));
  const Sha256 digest = digest_own_element(signed_info);
  return PreparedTaxPortalSignature{std::move(xml.copy), std::move(signed_info), std::move(time_stamp),
                                    digest};
}

Result<std::string> finish_tax_portal_signed_xml(PreparedTaxPortalSignature prepared,
                                                 std::string_view signature_base64,
                                                 const Certificate& certificate) {
  if (signature_base64.empty())
    return failure("invalid_signature", "signer returned empty cryptographic material");
  if (!certificate.has_readable_key())
    return failure("invalid_certificate", "certificate RSA key is invalid");
  const auto key = certificate.rsa_public_key();
  if (!key) return failure("invalid_certificate", "certificate key must be RSA");

  // The modulus has the zero octet that keeps it positive, and the exponent has none.
  const SignerKey signer{
      .rsa = SignerKey::Rsa{base64(encoded_rsa_key(certificate)->modulus), base64(key->exponent)},
      .subject_name = name_text(certificate.subject_name(), TAX_PORTAL_NAMES),
      .certificate_base64 = base64(certificate.der()),
      .escaped = "&<>\"",
  };
  const std::string object = fmt::format("<Object><SignatureProperties>{}</SignatureProperties></Object>",
                                         fmt::format(TIME_PROPERTY, prepared.time_stamp));
  return std::move(prepared.document)
      .with_signature(signature_element({signature_start_tag("signatureProperties"), prepared.signed_info,
                                         signature_base64, signer, object}));
}

}  // namespace vezuz_izev::dvc
