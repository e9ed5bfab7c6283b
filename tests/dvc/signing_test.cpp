#include <fcntl.h>
#include <fmt/format.h>

#include "integrations/dvc/tax_codes.hpp"
#include "tests/dvc/dvc_test.hpp"
#include "tests/support/waiting.hpp"
#include "tests/support/workbench.hpp"

// An office share that removes the old file and then refuses to give its name to the new one.
namespace {
std::function<bool()> share_refuses;
}

extern "C" int rename(const char* from, const char* to) noexcept {
  if (!share_refuses || !share_refuses()) return ::renameat(AT_FDCWD, from, AT_FDCWD, to);
  ::unlink(to);
  errno = EACCES;
  return -1;
}

namespace vezuz_izev::testing {
namespace {

constexpr char DSIG[] = R"( xmlns="http://www.w3.org/2000/09/xmldsig#")";

std::string between(const std::string& text, std::string_view front, std::string_view back) {
  const std::size_t begin = text.rfind(front) + front.size();
  return text.substr(begin, text.find(back, begin) - begin);
}

std::string openssl_digest(std::string_view text) {
  const Workbench bench;
  bench.write("text", as_bytes(text));
  return bench.run("openssl dgst -sha256 -binary text | openssl base64 -A").output;
}

struct TaxPortalSigning : TaxPortal {
  TaxPortalSigning() {
    token = backend->plug_in(make_identity({.common_name = R"(Công ty "A&B")"}));
    service->clock = [] { return *parse_rfc3339("2026-12-12T19:05:07Z"); };
  }

  // The whole signature that the portal expects over this canonical text. Its value is the document's last,
  // and OpenSSL must accept it.
  std::string signature_over(std::string_view data, const std::string& document) const {
    const std::string property = R"( Id="TimeSignature" Target="signatureProperties">)"
                                 "<DateTimeStamp>13122026020507</DateTimeStamp></SignatureProperty>";
    const std::string signed_info = fmt::format(
        R"(><CanonicalizationMethod Algorithm="{0}WithComments"><InclusiveNamespaces xmlns="{0}" )"
        R"(PrefixList="#default"></InclusiveNamespaces></CanonicalizationMethod><SignatureMethod )"
        R"(Algorithm="http://www.w3.org/2001/04/xmldsig-more#rsa-sha256"></SignatureMethod><Reference URI="">)"
        R"(<Transforms><Transform Algorithm="{1}"><XPath xmlns="{1}" Filter="intersect">//D</XPath></Transform>)"
        R"(<Transform Algorithm="{0}WithComments"><InclusiveNamespaces xmlns="{0}" PrefixList="#default">)"
        R"(</InclusiveNamespaces></Transform></Transforms><DigestMethod Algorithm="{2}"></DigestMethod>)"
        R"(<DigestValue>{3}</DigestValue></Reference><Reference URI="#TimeSignature"><DigestMethod )"
        R"(Algorithm="{2}"></DigestMethod><DigestValue>{4}</DigestValue></Reference></SignedInfo>)",
        "http://www.w3.org/2001/10/xml-exc-c14n#", "http://www.w3.org/2002/06/xmldsig-filter2",
        "http://www.w3.org/2001/04/xmlenc#sha256", openssl_digest(data),
        openssl_digest(fmt::format("<SignatureProperty{}{}", DSIG, property)));
    const std::string value = between(document, "<SignatureValue>", "<");

    const Certificate certificate = *Certificate::parse(token.certificate_der);
    const Workbench bench;
    bench.write("key", certificate.public_key_der());
    bench.write("value", decode_base64(value).value());
    bench.write("text", as_bytes(fmt::format("<SignedInfo{}{}", DSIG, signed_info)));
    EXPECT_EQ(bench.run("openssl dgst -sha256 -keyform DER -verify key -signature value text").output,
              "Verified OK\n");

    return fmt::format(
        R"(<Signature{} Id="signatureProperties"><SignedInfo{}<SignatureValue>{}</SignatureValue><KeyInfo>)"
        "<KeyValue><RSAKeyValue><Modulus>{}</Modulus><Exponent>AQAB</Exponent></RSAKeyValue></KeyValue>"
        "<X509Data><X509SubjectName>C=VN, O=Thử Nghiệm, CN=Công ty &quot;A&amp;B&quot;, "
        "OID(0.9.2342.19200300.100.1.1)=MST:0101234567</X509SubjectName><X509Certificate>{}</X509Certificate>"
        "</X509Data></KeyInfo><Object><SignatureProperties><SignatureProperty{}</SignatureProperties></"
        "Object>"
        "</Signature>",
        DSIG, signed_info, value, base64(joined({Bytes{0}, certificate.rsa_public_key()->modulus})),
        base64(token.certificate_der), property);
  }

  SigningRequestRecord last_request() const { return service->store->list_recent_requests(1).value().at(0); }
};

TEST_F(TaxPortalSigning, signs_a_declaration_where_it_lies) {
  const std::string root =
      R"(<R xmlns="urn:tax" xmlns:xsi="urn:xsi" xmlns:ds="http://www.w3.org/2000/09/xmldsig#">)";
  write(file, "\uFEFF<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"no\"?>\r\n" + root +
                  "<D z='1' id=\"d\">\r\n<mst>0101234567</mst ><!--c--><n xsi:nil=\"true\" />5&#x20AB;</D>"
                  "<ds:Signature/><S><a><ds:Signature><x/></ds:Signature></a><Signature/></S></R>\n");
  const std::string request = signing({{"CHECK_TIN", "true"}, {"SERIAL_NUMBER", "not asked for"}});
  ASSERT_EQ(page.ask(request), SIGNED);

  const std::string document = read(file);
  const std::string signature = signature_over(
      "<D id=\"d\" z=\"1\">\n<mst>0101234567</mst><!--c--><n xsi:nil=\"true\"></n>5₫</D>", document);
  EXPECT_EQ(document,
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n" + root +
                "<D z='1' id=\"d\">\r\n<mst>0101234567</mst><!--c--><n xsi:nil=\"true\" ></n>5&#x20AB;</D>"
                "<ds:Signature></ds:Signature><S><a></a><Signature></Signature>" +
                signature + "</S></R>\n");
  EXPECT_THAT(last_request().client_request_id, ::testing::MatchesRegex("dichvucong-offline:[-0-9a-f]{36}"));
  EXPECT_EQ(last_request().description,
            "DVC offline XML · " + file + " · thời điểm 13/12/2026 Asia/Ho_Chi_Minh");

  // The second signature takes the place of the first.
  ASSERT_EQ(page.ask(request), SIGNED);
  EXPECT_EQ(read(file), document);
}

TEST_F(TaxPortalSigning, signs_a_registration_form_at_its_end) {
  const std::string old = fmt::format("<Signature{}></Signature>", DSIG);
  const std::string reply = page.ask(registration("<R><D>Đăng ký</D>" + old + "</R>"));
  const std::string form(as_text(decode_base64(between(reply, R"("SIGNED_CONTENT":")", "\"")).value()));
  EXPECT_EQ(form, "<R><D>Đăng ký</D>" + old + signature_over("<D>Đăng ký</D>", form) + "</R>");
  EXPECT_EQ(reply, fmt::format(R"({{"CERT_CHAIN":"","CODE":"NTDT_CER_001","SUCCESS":"TRUE",)"
                               R"("SIGNED_CONTENT":"{}","CERT":"{}","PIN_CODE":""}})",
                               base64(as_bytes(form)), base64(token.certificate_der)));
  EXPECT_THAT(last_request().client_request_id, ::testing::StartsWith("dichvucong:"));
  EXPECT_EQ(last_request().description,
            "Đăng ký dịch vụ Thuế · MST 0101234567 · thời điểm 13/12/2026 Asia/Ho_Chi_Minh");
}

TEST_F(TaxPortal, refuses_a_faulty_declaration_before_anybody_is_asked) {
  const std::string not_one = "XML must contain exactly one element matching ";
  const std::string data = "<D><MST>0101234567</MST></D>";
  const std::pair<std::string, std::string> cases[] = {
      {"", not_one + "GDT_SIGN_PATH"},
      {"<X/>", not_one + "GDT_SIGN_PATH"},
      {"<R><D/><D/><S/></R>", not_one + "GDT_SIGN_PATH"},
      {"<R><D/><S/></R><R></R>", not_one + "GDT_SIGN_PATH"},
      {"<R><D/><S/></R><X></X>", "GDT_SIGN_PATH root differs from XML root"},
      {"<p:R xmlns:p='u'><D/><S/></p:R>", "GDT_SIGN_PATH root differs from XML root"},
      {"<!DOCTYPE R><R><D/><S/></R>", "DTD is not allowed"},
      {"<R><\xFF/></R>", "element name is not UTF-8"},
      {"<R><D>\xFF</D><S/></R>", "normalized XML is not UTF-8"},
      {"<R>" + data + "<S/>", "no element found at line 1 column 36"},
      {"<R>" + data + "</R>", not_one + "XPATH_SIGN"},
      {"<R>" + data + "<S/><S/></R>", not_one + "XPATH_SIGN"},
      {"<R><D/><S/></R>", "XML tax code field was not found for TIN validation"},
      {"<R><D><MST>0109999999</MST></D><S/></R>", "TIN_VALID differs from XML MST"},
  };
  for (const auto& [xml, message] : cases) {
    write(file, xml);
    EXPECT_EQ(page.ask(signing({{"CHECK_TIN", true}})), failed(SIGN, message)) << xml;
    EXPECT_EQ(read(file), xml);
  }
  EXPECT_EQ(user->dialogs().size(), 0);
}

TEST_F(TaxPortal, leaves_the_declaration_alone_when_the_token_is_not_the_right_one) {
  const std::string xml = "<R><D><MST>0101234567001</MST></D><S/></R>";
  write(file, xml);
  EXPECT_THAT(page.ask(signing({{"CHECK_CERT_SERIAL", true}, {"SERIAL_NUMBER", "77"}})),
              ::testing::HasSubstr("(serial 77) không có trên USB Token"));
  EXPECT_EQ(page.ask(signing({{"CHECK_TIN", true}, {"TIN_VALID", "0101234567001"}})),
            failed(SIGN,
                   "MST trên chứng thư (0101234567) không khớp MST hồ sơ (0101234567001). Hãy cắm đúng USB "
                   "Token rồi thử lại."));
  backend->tamper = [](auto& signatures) { signatures[0].algorithm = "RSASSA-PKCS1-v1_5/SHA-1"; };
  EXPECT_EQ(page.ask(signing()), failed(SIGN, "USB token did not return an RSA/SHA-256 signature"));
  EXPECT_EQ(read(file), xml);
}

TEST_F(TaxPortal, does_not_overwrite_what_was_edited_while_the_person_was_asked) {
  write(file, "<R><D>1</D><S/></R>");
  backend->when_signing = [&] { write(file, "<R><D>2</D><S/></R>"); };
  EXPECT_EQ(page.ask(signing()),
            failed(SIGN, "cannot update local XML file: the file was changed while it was being signed"));
  EXPECT_EQ(read(file), "<R><D>2</D><S/></R>");
}

TEST_F(TaxPortal, tells_where_the_signed_declaration_is_also_when_the_page_has_left) {
  write(file, "<R><D/><S/></R>");
  share_refuses = [&, refusals = 0]() mutable {
    page.leave();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // until that is known
    return ++refusals <= 2;
  };
  page.send(signing());
  EXPECT_TRUE(wait_until([&] { return !user->errors().empty(); }, std::chrono::seconds(20)));
  share_refuses = nullptr;
  EXPECT_THAT(user->errors(),
              ::testing::ElementsAre(::testing::ContainsRegex(
                  "^Dịch vụ công Thuế: cannot update local XML file: .*; the signed document is /")));
}

TEST(TaxCodes, are_found_in_a_document_and_compared_with_a_certificate) {
  for (const auto& [inside, code] : std::initializer_list<std::pair<std::string, std::string>>{
           {"<mst>0100000001</mst><p:MST_NNT a='1'> 0101234567 </p:MST_NNT>", "0101234567"},
           {"<![CDATA[<MST>0101234567</MST>]]>", "0101234567"},
           {"<MST>x</MST><so_ma_so_thue>0100000001</so_ma_so_thue><MST>0100000002</MST>", "0100000001"},
           {"<MST><a/>0101234567</MST><MST1>0101234567</MST1><TIN>0101234567</TIN>", "none"},
       })
    EXPECT_EQ(dvc::find_document_tax_code("<R>" + inside + "</R>", "0101234567").value_or("none"), code)
        << inside;

  EXPECT_FALSE(dvc::check_tax_code_match("UID=MST:0100109106-001", "0100109106001"));
  EXPECT_EQ(dvc::check_tax_code_match("CN=A", "0100109106").error().message,
            "Không đọc được MST trên chứng thư để đối chiếu với MST hồ sơ (0100109106).");
}

}  // namespace
}  // namespace vezuz_izev::testing
