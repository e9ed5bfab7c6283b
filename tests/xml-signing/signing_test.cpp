#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "foundation/encoding.hpp"
#include "tests/support/identity.hpp"
#include "tests/support/judges.hpp"
#include "xml-signing/xml_signing.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::HasSubstr;

constexpr CopyHabits FAITHFUL{.empty_tags = EmptyTags::as_read};
constexpr CopyHabits TIDY{.declaration = Declaration::replaced,
                          .comments = Kept::no,
                          .instructions = Kept::no,
                          .cdata = Cdata::as_text,
                          .start_tags = StartTags::tidied};

struct Dialect {
  CopyHabits habits;
  DigestKind kind = DigestKind::sha256;
  std::string_view reference;  // the local name of the element to sign; empty: the whole document
  std::string_view target = "seller";
  XmlCopier::Inherited namespaces = XmlCopier::Inherited::left_alone;
  bool has_short_methods = false;
};

std::string sign(std::string_view xml, const Dialect& dialect) {
  static const Identity signer = make_identity();

  std::string uri;
  XmlCopier copier(xml, dialect.habits);
  while (copier.next_tag()) {
    if (copier.opens() && copier.local_name() == dialect.reference) {
      uri = "#" + copier.free_id("data");
      copier.set_id(copier.free_id("data"));
      copier.mark_reference(dialect.namespaces);
    }
    if (copier.closes() && copier.local_name() == dialect.target) copier.mark_signature();
    if (copier.closes() && copier.depth() == 1) copier.mark_signature_in_new_child(dialect.target);
  }
  XmlCopy copy = copier.finish().value();

  const DigestKind kind = dialect.kind;
  const SignatureSpelling spelling{.has_short_methods = dialect.has_short_methods};
  const std::string start_tag = signature_start_tag(free_xml_id(copy.text(), "sigid"));
  const std::string time_id = free_xml_id(copy.text(), "signtime");
  const std::string object = fmt::format(R"(<Object Id="{}"><Time xmlns="">12:00</Time></Object>)", time_id);
  SignedReference content{
      uri, {C14N_10}, (uri.empty() ? copy.digest_document(kind) : copy.digest_reference(kind)).value()};
  if (uri.empty() || copy.reference_holds_signature()) content.transforms = {ENVELOPED_SIGNATURE};
  const SignedReference time{"#" + time_id, {}, copy.digest_part(kind, start_tag, object).value()};
  const std::string signed_info =
      "<SignedInfo>" + signed_info_content(kind, {content, time}, spelling) + "</SignedInfo>";

  const std::string value = base64(signer.sign(kind, copy.digest_part(kind, start_tag, signed_info).value()));
  const SignerKey key{.certificate_base64 = base64(signer.certificate.der())};
  return std::move(copy).with_signature(signature_element({start_tag, signed_info, value, key, object}));
}

TEST(XmlSigning, a_verifier_accepts_awkward_documents_in_every_shape) {
  const Dialect dialects[] = {
      {.habits = FAITHFUL},
      {.habits = TIDY, .kind = DigestKind::sha1, .has_short_methods = true},
      {.habits = FAITHFUL, .reference = "data"},
      {.habits = TIDY, .reference = "data", .namespaces = XmlCopier::Inherited::repeated},
      {.habits = FAITHFUL, .reference = "root"},
  };
  for (const std::string_view xml : {
           "<root><data/></root>",
           "<root xmlns='u:1' xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' xml:lang='vi'>"
           "<data><a xsi:nil='true'/></data><all xmlns:p='u:2' xml:space='preserve'><seller "
           "xml:lang='en'/></all></root>",
           "\uFEFF<?xml version='1.0'?>\r\n<?go?><!--a-->\r\n<root>\r\n<data k='q\"r'\tt='a\tb\r\nc'>Hóa "
           "đơn&#13;\r\n"
           "5 ₫<![CDATA[<&\r\n]]]]>>]]<!--b-->></data ><seller>x</seller></root>\r\n<?end?>",
           "<p:root xmlns:p='u:1' xmlns='u:2'><m xmlns='' xmlns:id='u:3'><data xmlns='' "
           "xmlns:id='u:3'/></m></p:root>",
       })
    for (const auto& dialect : dialects) EXPECT_TRUE(xmlsec_accepts(sign(xml, dialect))) << xml;
}

TEST(XmlSigning, the_verifier_notices_a_change) {
  const std::string good = sign("<root><data>100</data></root>", {.reference = "data"});
  for (const auto& [before, after] :
       {std::pair{">100<", ">900<"}, {"12:00", "13:00"}, {"<root>", "<root xmlns:p='u:1'>"}}) {
    std::string changed = good;
    EXPECT_FALSE(xmlsec_accepts(changed.replace(good.find(before), std::strlen(before), after))) << after;
  }
  EXPECT_TRUE(xmlsec_accepts(good, 1, make_identity().certificate.public_key_der()));
  EXPECT_FALSE(xmlsec_accepts(good, 1, make_identity({}, 1).certificate.public_key_der()));
}

TEST(XmlSigning, later_signatures_leave_the_earlier_ones_valid) {
  std::string xml = "<root xmlns='u:1'><data>1</data><more>2</more><seller/><buyer/></root>";
  xml = sign(xml, {.habits = TIDY, .reference = "data", .target = "seller"});
  xml = sign(xml, {.habits = TIDY, .reference = "data", .target = "buyer"});
  xml = sign(xml, {.habits = TIDY, .reference = "more", .target = "buyer"});
  EXPECT_TRUE(xmlsec_accepts(xml, 3));
  EXPECT_THAT(xml, HasSubstr(R"(<data id="data">1</data><more id="data-2">)"));
  EXPECT_THAT(xml, HasSubstr(R"(<Object Id="signtime-3">)"));
}

TEST(XmlSigning, an_id_is_taken_however_it_is_written) {
  EXPECT_EQ(free_xml_id("<a xmlns:id='x' b='x'>x</a>", "x"), "x");
  EXPECT_EQ(free_xml_id("<a ID='&#120;'><b xml:id='x-2'/></a>", "x"), "x-3");
}

TEST(SignatureText, has_the_portals_bytes) {
  const SignatureSpelling ds{.prefix = "ds"};
  EXPECT_EQ(
      signed_info_content(DigestKind::sha1, {{"#a\"<&amp;", {"t"}, {1, 2, 3}, R"(Id="r")"}},
                          {.has_short_methods = true}),
      R"(<CanonicalizationMethod Algorithm="http://www.w3.org/TR/2001/REC-xml-c14n-20010315" />)"
      R"(<SignatureMethod Algorithm="http://www.w3.org/2000/09/xmldsig#rsa-sha1" />)"
      R"(<Reference Id="r" URI="#a&quot;&lt;&amp;"><Transforms><Transform Algorithm="t" /></Transforms>)"
      R"(<DigestMethod Algorithm="http://www.w3.org/2000/09/xmldsig#sha1" /><DigestValue>AQID</DigestValue></Reference>)");
  const SignerKey key{.rsa = {{"M", "E"}},
                      .issuer_serial = {{"A&B", "7"}},
                      .subject_name = "\"C\"\x01",
                      .certificate_base64 = "X"};
  EXPECT_EQ(
      signature_element({signature_start_tag("s", ds), "<i/>", "V", key, "<o/>"}, ds),
      R"(<ds:Signature xmlns:ds="http://www.w3.org/2000/09/xmldsig#" Id="s"><i/><ds:SignatureValue>V</ds:SignatureValue>)"
      "<ds:KeyInfo><ds:KeyValue><ds:RSAKeyValue><ds:Modulus>M</ds:Modulus><ds:Exponent>E</ds:Exponent>"
      "</ds:RSAKeyValue></ds:KeyValue><ds:X509Data><ds:X509IssuerSerial><ds:X509IssuerName>A&amp;B"
      "</ds:X509IssuerName><ds:X509SerialNumber>7</ds:X509SerialNumber></ds:X509IssuerSerial>"
      "<ds:X509SubjectName>\"C\"\uFFFD</ds:X509SubjectName><ds:X509Certificate>X</ds:X509Certificate>"
      "</ds:X509Data></ds:KeyInfo><o/></ds:Signature>");
}

}  // namespace
}  // namespace vezuz_izev::testing
