#include "foundation/text.hpp"
#include "services/xades.hpp"
#include "tests/services/program.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/software_holder.hpp"
#include "tests/support/workbench.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::IsEmpty;
using ::testing::StartsWith;

class XmlService : public ::testing::Test, protected Services<> {
 protected:
  std::string sign(std::string_view document) {
    return std::string(as_text(document_in(post(xml, xml_body(document)))));
  }
};

std::string between(const std::string& text, std::string_view front, std::string_view back) {
  const std::size_t begin = text.find(front) + front.size();
  return text.substr(begin, text.find(back, begin) - begin);
}

TEST_F(XmlService, a_verifier_accepts_awkward_documents_and_they_keep_their_bytes) {
  for (const std::string document : {
           "<a></a>",
           "<HDon xmlns='http://hoadon.example/v2' xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' "
           "xml:lang='vi' "
           "xml:space='preserve'><Ten xsi:nil='true'/><SignatureValue/></HDon>",
           "<ds:a xmlns:ds='urn:other' xmlns:xades='urn:more' xml:base='http://a.example/'><ds:b "
           "xades:c=''/></ds:a>",
           "<?xml version='1.0' encoding='utf-8' standalone='yes'?>\r\n<?style x?><!-- a -->\r\n<a "
           "k='q\"r'\tt='1\t2\r\n3'>\r\n"
           "Tổng: 5.000 ₫ &amp; 😀&#13;<![CDATA[<&]]><b xmlns=''/><!-- b --></a>\r\n<?end?>\n",
           "<?xml version='1.0' encoding='ISO-8859-1'?><a>&#x1EBF;</a>",
       }) {
    const std::string result = sign(document);
    EXPECT_TRUE(xmlsec_accepts(result));
    const std::string signature =
        "<ds:Signature " + between(result, "<ds:Signature ", "</ds:Signature>") + "</ds:Signature>";
    EXPECT_EQ(result, std::string(document).insert(document.rfind("</"), signature));
  }
  EXPECT_THAT(sign("\uFEFF<a><b></b ></a>"), StartsWith("<a><b></b><ds:Signature "));
}

TEST_F(XmlService, writes_the_signature_in_one_fixed_form) {
  service->clock = [] { return *parse_rfc3339("2026-03-01T08:15:00.789Z"); };
  std::string result = sign("<a></a>");
  const std::string id = between(result, "Id=\"Signature-", "\"");
  ASSERT_EQ(id.size(), 32u);
  while (result.contains(id)) result = replaced(result, id, "U");
  result = replaced(result, base64(token.certificate_der), "CERTIFICATE");
  result = replaced(result, base64(sha256(token.certificate_der)), "ITS-DIGEST");
  result = replaced(result, base64(sha256(as_bytes("<a></a>"))), "DOCUMENT");
  result = replaced(result, between(result, "<ds:SignatureValue>", "<"), "VALUE");
  result =
      replaced(result, between(result.substr(result.find("Type=")), "<ds:DigestValue>", "<"), "PROPERTIES");

  const std::string ds = R"(xmlns:ds="http://www.w3.org/2000/09/xmldsig#")";
  const std::string xades = R"(xmlns:xades="http://uri.etsi.org/01903/v1.3.2#")";
  const std::string c14n = R"(Algorithm="http://www.w3.org/TR/2001/REC-xml-c14n-20010315")";
  const std::string digest =
      R"(<ds:DigestMethod Algorithm="http://www.w3.org/2001/04/xmlenc#sha256"></ds:DigestMethod><ds:DigestValue>)";
  EXPECT_EQ(
      result,
      fmt::format(
          R"(<a><ds:Signature {0} Id="Signature-U"><ds:SignedInfo {0}><ds:CanonicalizationMethod {2}></ds:CanonicalizationMethod>)"
          R"(<ds:SignatureMethod Algorithm="http://www.w3.org/2001/04/xmldsig-more#rsa-sha256"></ds:SignatureMethod>)"
          R"(<ds:Reference Id="Reference-U" URI=""><ds:Transforms>)"
          R"(<ds:Transform Algorithm="http://www.w3.org/2000/09/xmldsig#enveloped-signature"></ds:Transform>)"
          R"(<ds:Transform {2}></ds:Transform></ds:Transforms>{3}DOCUMENT</ds:DigestValue></ds:Reference>)"
          R"(<ds:Reference Type="http://uri.etsi.org/01903#SignedProperties" URI="#SignedProperties-U"><ds:Transforms>)"
          R"(<ds:Transform {2}></ds:Transform></ds:Transforms>{3}PROPERTIES</ds:DigestValue></ds:Reference></ds:SignedInfo>)"
          R"(<ds:SignatureValue>VALUE</ds:SignatureValue><ds:KeyInfo><ds:X509Data><ds:X509Certificate>CERTIFICATE)"
          R"(</ds:X509Certificate></ds:X509Data></ds:KeyInfo><ds:Object><xades:QualifyingProperties {1} Target="#Signature-U">)"
          R"(<xades:SignedProperties {0} {1} Id="SignedProperties-U"><xades:SignedSignatureProperties>)"
          R"(<xades:SigningTime>2026-03-01T08:15:00Z</xades:SigningTime><xades:SigningCertificateV2><xades:Cert><xades:CertDigest>)"
          R"({3}ITS-DIGEST</ds:DigestValue></xades:CertDigest></xades:Cert></xades:SigningCertificateV2>)"
          R"(</xades:SignedSignatureProperties><xades:SignedDataObjectProperties>)"
          R"(<xades:DataObjectFormat ObjectReference="#Reference-U"><xades:MimeType>application/xml</xades:MimeType>)"
          R"(</xades:DataObjectFormat></xades:SignedDataObjectProperties></xades:SignedProperties>)"
          R"(</xades:QualifyingProperties></ds:Object></ds:Signature></a>)",
          ds, xades, c14n, digest));
}

TEST_F(XmlService, refuses_a_bad_document_before_anybody_is_asked) {
  std::string deep;
  for (int level = 0; level < 60'000; ++level) deep += "<a>";
  for (const auto& [document, refusal] : std::initializer_list<std::pair<std::string, std::string>>{
           {"<a/>", "invalid_xml: the XML root element cannot be empty"},
           {"<a></a><b/>", "invalid_xml: the XML root element cannot be empty"},
           {"<a></a><b></b>", "invalid_xml: XML must contain exactly one complete root element"},
           {"<a><b></b>", "invalid_xml: XML must contain exactly one complete root element"},
           {"<!DOCTYPE a><a></a>", "invalid_xml: DTD and custom entities are not allowed"},
           {"<a></a>x", "invalid_xml: text is not allowed outside the XML root element"},
           {"<![CDATA[]]><a></a>", "invalid_xml: CDATA is not allowed outside the XML root element"},
           {"<a>&nbsp;</a>", "invalid_xml: XML canonicalization failed"},
           {"<a><b xmlns='invoice'/></a>", "invalid_xml: XML canonicalization failed"},
           {"<a></b>", "invalid_xml: mismatched tag"},
           {"<a><p:b/></a>", "invalid_xml: element namespace prefix is not declared"},
           {"<?xml version='1.0' encoding='windows-1258'?><a>é</a>",
            "invalid_xml: XML declaration names another"},
           {"<?xml version='1.0' encoding='utf-16'?><a></a>", "invalid_xml: XML declaration names another"},
           {deep, "invalid_xml: more than 1000 elements are open"},
           {"<a xmlns:p='u:1'><p:Signature/></a>",
            "existing_signature: input XML already contains a Signature element"},
       })
    EXPECT_THAT(verdict(post(xml, xml_body(document))), StartsWith("422 Requester " + refusal));
  EXPECT_THAT(user->dialogs(), IsEmpty());
}

TEST_F(XmlService, a_repeated_identifier_conflicts) {
  EXPECT_EQ(verdict(post(xml, xml_body("<a></a>", "r1"))), "200");
  EXPECT_THAT(verdict(post(xml, xml_body("<a></a>", "r1"))), StartsWith("409 Requester request_id_conflict"));
}

TEST_F(XmlService, takes_only_an_rsa_sha256_signature) {
  backend->tamper = [](auto& signatures) { signatures.front().algorithm = "RSA/SHA-1"; };
  EXPECT_THAT(verdict(post(xml, xml_body("<a></a>"))),
              StartsWith("422 Responder unsupported_signing_algorithm"));
  backend->tamper = [](auto& signatures) { signatures.front().signature.clear(); };
  EXPECT_THAT(verdict(post(xml, xml_body("<a></a>"))), StartsWith("500 Responder invalid_signature"));
}

TEST_F(XmlService, a_shared_token_must_name_the_certificate_that_stands_in_the_signature) {
  TokenCertificateEntry shared = token;
  shared.token_id = "remote:1";
  shared.remote = true;
  backend->tamper = [&](auto& signatures) {
    signatures.front().signer_fingerprint = shared.certificate_fingerprint;
  };
  for (const auto& [fingerprint, expected] :
       {std::pair{ascii_lower(token.certificate_fingerprint).insert(2, ":"), "200"},
        {std::string(64, 'A'), "409 Responder certificate_mismatch"}}) {
    shared.certificate_fingerprint = fingerprint;
    service->remote_tokens->entries[shared.token_id] = {
        shared, token.token_id, {"http://localhost:3000"}, std::make_shared<SoftwareHolder>(backend)};
    EXPECT_THAT(verdict(post(xml, xml_body("<a></a>"), {{"X-Signer-Token-Id", "remote:1"}})),
                StartsWith(expected));
  }
}

TEST(XadesCertificate, needs_an_rsa_key_of_2048_bits) {
  const Workbench bench;
  const auto code_for = [&](const std::string& key) {
    bench.run("openssl req -x509 -nodes -subj /CN=A -keyout key -outform DER -out certificate -newkey " +
              key);
    const auto checked = services::check_xades_certificate(bench.read("certificate"));
    return checked ? "" : checked.error().code;
  };
  EXPECT_EQ(code_for("rsa:2047"), "weak_certificate_key");
  EXPECT_EQ(code_for("ec -pkeyopt ec_paramgen_curve:P-256"), "unsupported_certificate");
  EXPECT_EQ(services::check_xades_certificate(as_bytes("no")).error().code, "invalid_certificate");
}

}  // namespace
}  // namespace vezuz_izev::testing
