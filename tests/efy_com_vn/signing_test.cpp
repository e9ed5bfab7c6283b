#include <fmt/format.h>

#include "tests/efy_com_vn/efy_test.hpp"
#include "tests/support/card_setup.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/sample_pdf.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

std::string content_of(std::string_view reply) {
  EXPECT_THAT(reply, StartsWith(R"({"SvcName":"efy_Sign","Status":"success",)"));
  const std::string content = text_at(parse_json(reply).value(), {"Data", "Content"});
  return std::string(as_text(decode_base64(content).value_or(Bytes())));
}

TEST_F(Efy, writes_the_portals_bytes) {
  const Identity signer = make_identity({.common_name = R"(A & "B")"});
  backend->plug_in(signer);
  const std::string reply = page.ask(
      xml_request("\n<?xml version='1.0' standalone='yes'?>\n<!--c--><Hoso xmlns='u:0' xmlns:z='u:a&amp;>' "
                  "xmlns:b='u:b'><?pi?><![CDATA[5 ₫<']]><CKy k='1' /></Hoso>",
                  "NodeSign:'/Hoso//CKy/'"));

  const std::string canonical =
      R"(<Hoso xmlns="u:0" xmlns:b="u:b" xmlns:z="u:a&amp;>"><?pi?>5 ₫&lt;'<CKy k="1"></CKy></Hoso>)";
  const std::string signed_info =
      R"(<SignedInfo xmlns="http://www.w3.org/2000/09/xmldsig#" xmlns:b="u:b" xmlns:z="u:a&amp;>">)"
      R"(<CanonicalizationMethod Algorithm="http://www.w3.org/TR/2001/REC-xml-c14n-20010315"></CanonicalizationMethod>)"
      R"(<SignatureMethod Algorithm="http://www.w3.org/2001/04/xmldsig-more#rsa-sha256"></SignatureMethod>)"
      R"(<Reference URI=""><Transforms><Transform Algorithm="http://www.w3.org/2000/09/xmldsig#enveloped-signature">)"
      R"(</Transform></Transforms><DigestMethod Algorithm="http://www.w3.org/2001/04/xmlenc#sha256"></DigestMethod>)"
      "<DigestValue>" +
      base64(sha256(as_bytes(canonical))) + "</DigestValue></Reference></SignedInfo>";
  const Sha256 digest = sha256(as_bytes(signed_info));
  const std::string document = fmt::format(
      R"(<?xml version="1.0" encoding="utf-8"?>{}<Hoso xmlns='u:0' xmlns:z='u:a&amp;>' xmlns:b='u:b'><?pi?>5 ₫&lt;&apos;)"
      R"(<CKy k='1' ><Signature xmlns="http://www.w3.org/2000/09/xmldsig#" Id="sigid">{}<SignatureValue>{})"
      "</SignatureValue><KeyInfo><KeyValue><RSAKeyValue><Modulus>{}</Modulus><Exponent>AQAB</Exponent></"
      "RSAKeyValue>"
      "</KeyValue><X509Data><X509SubjectName>C=VN, O=Thử Nghiệm, CN=A &amp; &quot;B&quot;, UID=MST:0101234567"
      "</X509SubjectName><X509Certificate>{}</X509Certificate></X509Data></KeyInfo><Object>"
      R"(<SignatureProperties Id="proid" xmlns=""><SignatureProperty Target="#sigid"><SigningTime xmlns="{}">)"
      "2024-05-02T08:30:00Z</SigningTime></SignatureProperty></SignatureProperties></Object></Signature></"
      "CKy></Hoso>",
      "\n\n", signed_info, base64(signer.sign(DigestKind::sha256, digest)),
      base64(joined({Bytes{0}, signer.certificate.rsa_public_key()->modulus})),
      base64(signer.certificate.der()), settings::EFY_SIGNING_TIME_NAMESPACE);
  EXPECT_EQ(content_of(reply), document);
  EXPECT_EQ(
      reply,
      R"({"SvcName":"efy_Sign","Status":"success","Description":"Quá trình ký thành công!","Data":{)"
      R"("IdSession":"7","Name":"Tờ khai 600","Content":")" +
          base64(as_bytes(document)) +
          R"(","UnitNameSign":"A & \"B\"","typeView":null,"hinhthucxuat":null,"invoice_date":null,)"
          R"("IssuerName":"FPT-CA Thử Nghiệm","statusCert":null,"signDateCompareCert":null,)"
          R"("signDateCompareInv":null,"statusFileXml":null,"capBoi":null,"kyBoi":null,"thoiHanChungThu":null,)"
          R"("thoiGianKyHoaDon":null,"SignatureSeller":null},"Cert":null})");
  EXPECT_THAT(*user->dialogs().back().content, HasSubstr("Ký hồ sơ BHXH Tờ khai 600 · MST 0101234567"));
  EXPECT_EQ(service->store->list_recent_requests(1)->at(0).client_request_id, "efy:7:" + hex_upper(digest));
}

TEST_F(Efy, signs_awkward_documents_so_that_a_verifier_accepts_them) {
  for (const char* xml : {
           "<Hoso xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' xml:lang='vi'><CKy "
           "xml:space='preserve'/></Hoso>",
           "\uFEFF<?xml version='1.0' encoding='windows-1258'?>\r\n<?go?>\r\n<Hoso k='q\"r' "
           "t='a\tb\r\nc'>Nguyễn\r\n"
           "]]<!--c-->><CKy xmlns=''>x&#13;<CKy/></CKy></Hoso>\r\n",
       })
    EXPECT_TRUE(xmlsec_accepts(content_of(page.ask(xml_request(xml))))) << xml;

  const std::string taken = content_of(page.ask(xml_request("<Hoso Id='sigid'><CKy id='proid'/></Hoso>")));
  EXPECT_TRUE(xmlsec_accepts(taken));
  EXPECT_THAT(taken, HasSubstr(R"(xmldsig#" Id="sigid-2">)"));
  EXPECT_THAT(taken, HasSubstr(R"(Id="proid-2" xmlns=""><SignatureProperty Target="#sigid-2">)"));
}

TEST_F(Efy, refuses_a_faulty_document_before_any_dialog) {
  const std::string not_one = "XML must contain exactly one NodeSign element";
  for (const auto& [xml, message] :
       Refusals{{"<p:Hoso xmlns:p='u:1'><CKy/>", "NodeSign root differs from XML root"},
                {"<Hoso><CKy/></Hoso><b/>", "NodeSign root differs from XML root"},
                {"<Hoso><CKy/></Hoso><Hoso/>", not_one},
                {"<Hoso><CKy/><CKy></CKy></Hoso>", not_one},
                {"<Hoso><a><CKy/></a></Hoso>", not_one},
                {"<Hoso><CKy/>", not_one},
                {"", not_one},
                {"<Hoso a='1' a='2'><CKy/></Hoso>", "XML attribute is invalid"},
                {"<Hoso xmlns:p='&#0;'><CKy/></Hoso>", "namespace value is invalid"},
                {"<Hoso a='&x;'><CKy/></Hoso>", "attribute value is invalid"},
                {"<Hoso p:a='1'><CKy/></Hoso>", "attribute namespace prefix is not declared"},
                {"<Hoso>&nbsp;<CKy/></Hoso>", "custom XML entities are not allowed"},
                {"<Hoso>&#xD800;<CKy/></Hoso>", "XML character reference is invalid"}})
    EXPECT_EQ(page.ask(xml_request(xml)), failed(message)) << xml;
  for (const std::string& request :
       {xml_request("<Hoso><CKy/></Hoso>text"),
        xml_request("<Hoso><CKy/></Hoso>", R"(DateSign:'2024-05-02\f08:30:00')")})
    EXPECT_THAT(page.ask(request), HasSubstr(R"("Status":"error")")) << request;
  EXPECT_TRUE(user->dialogs().empty());
}

TEST_F(Efy, spends_no_signature_on_a_filing_that_names_another_certificate) {
  const std::string_view xml = "<Hoso><CKy/></Hoso>";
  for (const auto& [request, message] :
       Refusals{{xml_request(xml, "SerialNumber:''"), "selected certificate changed during signing"},
                {pdf_request("SerialNumber:' '"), "selected certificate changed during PDF signing"},
                {xml_request(xml, "SerialNumber:'01'"), "requested certificate serial was not found"},
                {xml_request(xml, "SerialNumber:'',Taxcode:'0101234567001'"),
                 "Mã số thuế không khớp chứng thư số"},
                {pdf_request("Taxcode:'0101234568'"), "Mã số thuế không khớp chứng thư số"}})
    EXPECT_EQ(page.ask(request), failed(message)) << request;
  EXPECT_EQ(user->dialogs().size(), 1);  // the pairing
}

TEST_F(Efy, signs_with_the_named_certificate_and_takes_no_other_signature) {
  const auto second = backend->plug_in(make_identity({.tax_code = "", .serial_hex = "C401"}, 1), "2");
  const std::string request =
      xml_request("<Hoso><CKy/></Hoso>", "SerialNumber:'0xc4:01',Taxcode:'99999999999999'");
  EXPECT_TRUE(xmlsec_accepts(content_of(page.ask(request)), 1,
                             Certificate::parse(second.certificate_der)->public_key_der()));
  EXPECT_EQ(user->dialogs().size(), 2);  // the pairing and the PIN

  backend->tamper = [](auto& signatures) { signatures[0].signature[9] ^= 1; };
  EXPECT_EQ(page.ask(request), failed("signature verification failed"));
  backend->tamper = [](auto& signatures) { signatures[0].signer_serial = "07"; };
  EXPECT_EQ(page.ask(request), failed("Chứng thư số đã thay đổi trong lúc ký"));
}

// The portal makes the document anew for each try, and no two are the same.
TEST_F(Efy, binds_a_session_to_the_first_pdf_that_is_signed) {
  const auto answer_to = [&](std::string_view pdf) { return page.ask(pdf_request("", as_bytes(pdf))); };
  page.ask(GET_CERTIFICATE);
  user->follow([](const ConfirmationRequest&) { return refusal(); });
  EXPECT_EQ(answer_to("%PDF-1.1"), failed("local operator rejected the PDF signing request"));
  user->follow([](const ConfirmationRequest&) { return approval("0000"); });
  EXPECT_THAT(answer_to("%PDF-1.2"), HasSubstr("PIN"));
  user->follow([](const ConfirmationRequest&) { return approval(PIN); });

  Page other = listener.open("/", {{"Origin", PORTAL}});
  backend->when_signing = [&] {
    other.send(pdf_request("", as_bytes("%PDF-1.4")));
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // it is refused, and looks once more
  };
  content_of(answer_to("%PDF-1.3"));
  backend->when_signing = nullptr;
  EXPECT_THAT(other.next(), HasSubstr(R"("Status":"error")"));
  EXPECT_EQ(answer_to("%PDF-1.4"), failed("clientRequestId is already bound to a different PDF"));
  content_of(answer_to("%PDF-1.3"));
}

TEST_F(Efy, adds_the_certificate_to_a_pdf_on_request) {
  const Json certificate = parse_json(page.ask(GET_CERTIFICATE)).value();
  const std::string with_certificate = R"("Cert":)" + write_sorted_json(*certificate.find("Data")) + "}";
  for (const char* flag : {"GetCert:true", "GetCert:'TRUE'"})
    EXPECT_THAT(page.ask(pdf_request(flag)), EndsWith(with_certificate)) << flag;
  for (const char* flag : {"", "GetCert:false", "GetCert:1", "GetCert:'true '"})
    EXPECT_THAT(page.ask(pdf_request(flag)), EndsWith(R"("Cert":null})")) << flag;
  EXPECT_THAT(*user->dialogs().back().content, HasSubstr("Ký PDF EFY Tờ khai 600 · MST 0101234567"));
}

TEST(EfyCard, signs_documents_again_and_after_a_restart) {
  // Nobody listens there: a signature that asked for a timestamp would fail.
  ::setenv("VEZUZ_IZEV_TSA_URL", "https://127.0.0.1:1/", 1);
  const auto state = std::filesystem::path(::testing::TempDir()) / new_uuid() / "client.sqlite";
  std::string pdf(as_text(sample_pdf()));
  int filings = 0;
  for (const char* run : {"first", "second"}) {
    SCOPED_TRACE(run);
    CardSetup setup(state);
    Runtime runtime;
    Listener listener(runtime, efy_com_vn_rules(setup.service));
    Page page = listener.open("/", {{"Origin", PORTAL}});
    for (int count = 0; count < 2; ++count) {
      const std::string xml = fmt::format("<Hoso><So>{}</So><CKy/></Hoso>", ++filings);
      EXPECT_TRUE(xmlsec_accepts(content_of(page.ask(xml_request(xml)))));
      pdf = content_of(page.ask(pdf_request(fmt::format("IdSession:'{}'", filings), as_bytes(pdf))));
      EXPECT_TRUE(pdf_verifiers_accept(as_bytes(pdf)));
    }
  }
  EXPECT_THAT(pdf, HasSubstr("/adbe.pkcs7.detached"));
  std::filesystem::remove_all(state.parent_path());
  ::unsetenv("VEZUZ_IZEV_TSA_URL");
}

}  // namespace
}  // namespace vezuz_izev
