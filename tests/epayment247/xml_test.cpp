#include <fmt/format.h>

#include "tests/epayment247/epayment_test.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/workbench.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::HasSubstr;

std::string without_signature_value(std::string xml) {
  const std::size_t begin = xml.find("<SignatureValue>") + std::string_view("<SignatureValue>").size();
  return xml.erase(begin, xml.find("</SignatureValue>") - begin);
}

TEST_F(Epayment, writes_each_functions_signature_as_the_portal_knows_it) {
  const Identity person =
      make_identity({.common_name = "A & B, C", .issuer_name = "<CA>", .serial_hex = "FF01"});
  backend->plug_in(person);
  const std::string xml =
      "\uFEFF<?xml version='1.0'?><?style?><a\n k='q\"r'><!-- c --><b /><![CDATA[<'>]]></a >";
  const std::string_view canonical = R"(<a k="q&quot;r"><b></b>&lt;'&gt;</a>)";
  constexpr std::string_view SIGNED =
      R"(<a k="q&quot;r"><b></b>&lt;&apos;&gt;<Signature xmlns="http://www.w3.org/2000/09/xmldsig#"><SignedInfo>)"
      R"(<CanonicalizationMethod Algorithm="http://www.w3.org/TR/2001/REC-xml-c14n-20010315" />)"
      R"(<SignatureMethod Algorithm="http://www.w3.org/{}" /><Reference URI=""><Transforms>)"
      R"(<Transform Algorithm="http://www.w3.org/2000/09/xmldsig#enveloped-signature" /></Transforms>)"
      R"(<DigestMethod Algorithm="http://www.w3.org/{}" /><DigestValue>{}</DigestValue></Reference></SignedInfo>)"
      R"(<SignatureValue></SignatureValue><KeyInfo>{}<X509Certificate>{}</X509Certificate></X509Data></KeyInfo>)"
      R"(</Signature></a>)";
  const std::string certificate = base64(person.certificate.der());

  EXPECT_EQ(without_signature_value(data_of(sign_xml(xml))),
            fmt::format(SIGNED, "2001/04/xmldsig-more#rsa-sha256", "2001/04/xmlenc#sha256",
                        base64(sha256(as_bytes(canonical))),
                        R"(<X509Data><X509IssuerSerial><X509IssuerName>CN=\&lt;CA\&gt;, O=\&lt;CA\&gt;, C=VN)"
                        R"(</X509IssuerName><X509SerialNumber>65281</X509SerialNumber></X509IssuerSerial>)",
                        certificate));
  EXPECT_THAT(*user->dialogs().back().content, HasSubstr("EPayment247 ký XML · mục 0"));

  const std::string modulus = base64(joined({Bytes{0}, person.certificate.rsa_public_key()->modulus}));
  EXPECT_EQ(without_signature_value(data_of(sign(page, 2, {item("xml", xml)}, {{"uri", "#unread"}}).at(0))),
            fmt::format(
                SIGNED, "2000/09/xmldsig#rsa-sha1", "2000/09/xmldsig#sha1", base64(sha1(as_bytes(canonical))),
                "<KeyValue><RSAKeyValue><Modulus>" + modulus +
                    "</Modulus><Exponent>AQAB</Exponent></RSAKeyValue></KeyValue><X509Data><X509SubjectName>"
                    R"(UID=MST:0101234567, CN=A &amp; B\, C, O=Thử Nghiệm, C=VN</X509SubjectName>)",
                certificate));
}

TEST_F(Epayment, takes_sha1_unless_the_authority_took_sha256) {
  const Workbench bench;
  Identity person = make_identity();
  bench.write("key", person.certificate.public_key_der());
  bench.run(
      "openssl genrsa -out ca 2048 && openssl pkey -pubin -inform DER -in key -out public && "
      "openssl x509 -new -subj /CN=a -key ca -force_pubkey public -sha384 -outform DER -out der");
  person.certificate = Certificate::parse(bench.read("der")).value();
  backend->plug_in(person);
  const std::string document = data_of(sign_xml("<a></a>"));
  EXPECT_THAT(document, HasSubstr("#rsa-sha1"));
  EXPECT_TRUE(xmlsec_accepts(document, 1, person.certificate.public_key_der()));
}

TEST_F(Epayment, signs_elements_where_they_stand_one_after_the_other) {
  const std::string xml =
      "<Customs xmlns='urn:hq' xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' xml:lang='vi' "
      "Id='all'>\r\n"
      "<Data ID='nộp' xsi:nil='false' note='a\tb'>1.000 ₫\r\n</Data><Bank id='b'/></Customs>";
  const std::string once = data_of(sign_xml(xml, "#nộp"));
  EXPECT_THAT(once,
              HasSubstr(R"( xmlns="urn:hq" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">1.000)"));
  EXPECT_TRUE(xmlsec_accepts(data_of(sign_xml(once, "#b")), 2));
  for (const char* uri : {"", "#all"}) EXPECT_TRUE(xmlsec_accepts(data_of(sign_xml(xml, uri)))) << uri;
}

TEST_F(Epayment, refuses_a_document_before_the_pin_is_asked) {
  constexpr const char* NOT_ONE_ROOT = "XML must contain exactly one document root";
  std::string deep;
  for (int level = 0; level <= 1000; ++level) deep += "<a>";
  const struct {
    const char *xml, *uri, *message;
  } cases[] = {
      {"<a>\xFF<!DOCTYPE", "x", "XML must be UTF-8"},
      {"", "x", "XML is empty or contains a DTD/entity"},
      {"<a><!-- <!ENTITY --></a>", "", "XML is empty or contains a DTD/entity"},
      {"<a", "x", "uri must be empty or a #Id reference"},
      {"<a></b>", "", "XML is malformed"},
      {deep.c_str(), "", "XML is malformed"},
      {"<a b=1></a>", "", "XML attribute is invalid"},
      {"<a>", "", NOT_ONE_ROOT},
      {"<a/><b/>", "#x", NOT_ONE_ROOT},
      {"text", "", NOT_ONE_ROOT},
      {"<a>&nbsp;</a>", "", "XML canonicalization failed"},
      {"<a><b Id='x'/><p:c/></a>", "#x", "XML canonicalization failed"},
      {"<a xmlns:id='x'/>", "#x", "requested XML reference was not found"},
      {"<a></a>", "#", "requested XML reference was not found"},
      {"<a><b Id='x'/><c id='x'/></a>", "#x", "requested XML reference is not unique"},
      {"<a Id='x'/>", "#x", "XML root closing element is missing"},
  };
  for (const auto& [xml, uri, message] : cases)
    EXPECT_EQ(sign_xml(xml, uri), failed(1, message, "xml")) << xml;
  EXPECT_EQ(user->dialogs().size(), 1);  // the pairing
}

}  // namespace
}  // namespace vezuz_izev
