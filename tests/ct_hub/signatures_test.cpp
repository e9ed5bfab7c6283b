#include <regex>

#include "tests/ct_hub/portal.hpp"
#include "tests/support/judges.hpp"

namespace vezuz_izev::testing {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

constexpr std::string_view XML = "<R><N>x</N></R>";
constexpr char SIGNED[] = "200 Ký xml thành công";

std::string document_in(const HttpResponse& response) {
  if (verdict(response) != SIGNED) throw std::runtime_error(verdict(response));
  return std::string(as_text(decode_base64(text_at(parse_json(response.body).value(), {"data"})).value()));
}

std::string with_sig_for_signature(std::string xml) {
  const std::size_t begin = xml.find("<Signature ");
  return xml.replace(begin, xml.find('>', xml.find("</Signature>")) + 1 - begin, "SIG");
}

struct SignXml : CtHub {
  SignXml() {
    service->clock = [this] { return now.load(); };
  }
  std::atomic<UtcTime> now = *parse_rfc3339("2026-12-13T17:30:05Z");
};

TEST_F(SignXml, writes_the_signature_that_the_portal_knows) {
  backend->unplug(token.token_id);
  const Identity signer = make_identity({.common_name = "Công ty \"A\" & <B>", .tax_code = ""});
  backend->plug_in(signer);
  const std::string result = document_in(sign(XML, {{"requestId", " r1 "}}));
  EXPECT_TRUE(xmlsec_accepts(result));

  const auto reference = [](std::string_view id) {
    return fmt::format(
        R"(<Reference URI="#{}"><Transforms>)"
        R"(<Transform Algorithm="http://www.w3.org/TR/2001/REC-xml-c14n-20010315" /></Transforms>)"
        R"(<DigestMethod Algorithm="http://www.w3.org/2001/04/xmlenc#sha256" />)"
        R"(<DigestValue>…</DigestValue></Reference>)",
        id);
  };
  EXPECT_EQ(
      std::regex_replace(result, std::regex("Value>[^<]+<"), "Value>…<"),
      R"(<R><N id="ID-NODETOSIGN-XML">x</N><C>)"
      R"(<Signature xmlns="http://www.w3.org/2000/09/xmldsig#" Id="CKyDTuID-NODETOSIGN-XML"><SignedInfo>)"
      R"(<CanonicalizationMethod Algorithm="http://www.w3.org/TR/2001/REC-xml-c14n-20010315" />)"
      R"(<SignatureMethod Algorithm="http://www.w3.org/2001/04/xmldsig-more#rsa-sha256" />)" +
          reference("ID-NODETOSIGN-XML") + reference("ObjectCKyDTuID-NODETOSIGN-XML") +
          R"(</SignedInfo><SignatureValue>…</SignatureValue><KeyInfo><X509Data><X509SubjectName>)"
          R"(C=VN, O=Thử Nghiệm, CN=Công ty "A" &amp; &lt;B&gt;</X509SubjectName><X509Certificate>)" +
          base64(signer.certificate.der()) +
          R"(</X509Certificate></X509Data></KeyInfo><Object Id="ObjectCKyDTuID-NODETOSIGN-XML">)"
          R"(<SignatureProperties xmlns=""><SignatureProperty Target="#CKyDTuID-NODETOSIGN-XML" )"
          R"(Id="SignatureProperty-CKyDTuID-NODETOSIGN-XML"><SigningTime>2026-12-14T00:30:05</SigningTime>)"
          R"(</SignatureProperty></SignatureProperties></Object></Signature></C></R>)");
  EXPECT_EQ(last_request().client_request_id, "ct-hub: r1 ");
  EXPECT_EQ(last_request().description, "Dịch vụ công Thuế ký XML · R/C -> N · 2026-12-14T00:30:05");
  EXPECT_THAT(user->errors(), IsEmpty());
}

TEST_F(SignXml, finds_the_places_and_leaves_the_rest_as_it_was) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(<R><N Id="7"/><C/></R>)", R"(<R><N Id="ID-NODETOSIGN-XML"></N><C>SIG</C></R>)"},
      {"<R><C><X/></C><N>x</N></R>", R"(<R><C><X></X>SIG</C><N id="ID-NODETOSIGN-XML">x</N></R>)"},
      {"<R><A><C/></A><N/></R>", R"(<R><A><C></C></A><N id="ID-NODETOSIGN-XML"></N><C>SIG</C></R>)"},
      {R"(<p:R xmlns:p="urn:a"><p:N  k='q"r' xmlns:id="urn:b"/><p:C xmlns:c="urn:c" xml:lang="vi"/></p:R>)",
       R"(<p:R xmlns:p="urn:a"><p:N k="q&quot;r" xmlns:id="urn:b" id="ID-NODETOSIGN-XML"></p:N>)"
       R"(<p:C xmlns:c="urn:c" xml:lang="vi">SIG</p:C></p:R>)"},
      {"\uFEFF<?xml version='1.0'?>\r\n<!--a--><R xmlns='urn:t' xmlns:xsi='urn:x' "
       "xml:space='preserve'><N>\r\n"
       "<T xsi:nil='true' a='\t'/>5 ₫ &#65;<![CDATA[<]]><!--b--><?p  q?></N ></R>\n",
       "<?xml version='1.0'?>\r\n<!--a--><R xmlns='urn:t' xmlns:xsi='urn:x' xml:space='preserve'>"
       "<N id=\"ID-NODETOSIGN-XML\">\r\n<T xsi:nil='true' a='\t'></T>5 ₫ &#65;<![CDATA[<]]><!--b--><?p  "
       "q?></N>"
       "<C>SIG</C></R>\n"},
  };
  for (const auto& [xml, expected] : cases) {
    const std::string result = document_in(sign(xml));
    EXPECT_EQ(with_sig_for_signature(result), expected);
    EXPECT_FALSE(result.contains("enveloped")) << xml;
    EXPECT_TRUE(xmlsec_accepts(result));
  }
}

TEST_F(SignXml, a_signature_inside_the_signed_element_verifies) {
  for (const auto& [xml, node] : {std::pair{"<R>1</R>", "R"},
                                  {"<R>1<C/></R>", "R"},
                                  {"<R><C>1</C></R>", "C"},
                                  {"<R><C a='1'/></R>", "C"}}) {
    std::string result = document_in(sign(xml, {{"dataBV", JsonArray{node}}}));
    EXPECT_TRUE(xmlsec_accepts(result));
    result[result.find('1')] = '2';
    EXPECT_FALSE(xmlsec_accepts(result));
  }
}

TEST_F(SignXml, the_signers_name_survives_a_declaration_of_another_encoding) {
  for (const char* encoding : {"US-ASCII", "windows-1252", "iso-8859-1"}) {
    const std::string result =
        document_in(sign(fmt::format("<?xml version='1.0' encoding='{}'?>{}", encoding, XML)));
    EXPECT_THAT(result, HasSubstr("O=Th&#x1EED; Nghi&#x1EC7;m"));
    EXPECT_TRUE(xmlsec_accepts(result)) << encoding;
  }
}

// Serialisers write them into strings, where they mean nothing; the portal reads the answer as a string too.
TEST_F(SignXml, a_string_keeps_its_label_of_another_encoding) {
  for (const std::string declaration :
       {R"(<?xml version="1.0" encoding="utf-16"?>)", "<?xml version='1.0' encoding='UTF-16LE'?>\r\n",
        "<?xml version='1.0' encoding='windows-1258'?>", "<?xml version='1.0' encoding='iso-8859-1'?>"}) {
    const std::string result = document_in(sign("\uFEFF" + declaration + "<R><N>Thuế</N></R>"));
    EXPECT_THAT(result, StartsWith(declaration + "<R><N id"));
    EXPECT_THAT(result, HasSubstr("O=Thử Nghiệm"));
    EXPECT_TRUE(xmlsec_accepts(result.substr(declaration.size())));
  }
}

// Where xmlsec1 finds no canonical form, the portal's plug-in wrote the name as it stands.
TEST_F(SignXml, a_namespace_may_have_any_name) {
  const std::string result = document_in(sign("<R xmlns='tokhai'><N>x</N></R>"));
  const Sha256 digest = sha256(as_bytes(R"(<N xmlns="tokhai" id="ID-NODETOSIGN-XML">x</N>)"));
  EXPECT_THAT(result, HasSubstr("<DigestValue>" + base64(digest) + "</DigestValue>"));
}

TEST_F(SignXml, later_signatures_leave_the_earlier_ones_whole) {
  const std::string once = document_in(sign("<R><N>x</N><M>y</M></R>"));
  const std::string twice = document_in(sign(once));
  const std::string thrice = document_in(sign(twice, {{"dataBV", JsonArray{"M"}}}));
  EXPECT_TRUE(xmlsec_accepts(thrice, 3));
  EXPECT_THAT(thrice, HasSubstr(R"(<M id="ID-NODETOSIGN-XML-2">)"));
  EXPECT_THAT(thrice, HasSubstr(R"(Target="#CKyDTuID-NODETOSIGN-XML-3" )"
                                R"(Id="SignatureProperty-CKyDTuID-NODETOSIGN-XML-3")"));
}

TEST_F(SignXml, quotes_only_the_beginning_of_an_endless_name) {
  const auto reply = sign("<R></R>", {{"dataBV", JsonArray{std::string(1 << 20, 'N')}}});
  EXPECT_THAT(reply.body, ::testing::AllOf(HasSubstr("one NNN"), ::testing::SizeIs(::testing::Lt(2000u))));
}

TEST_F(SignXml, refuses_a_bad_document_before_anybody_is_asked) {
  const char* counts = "XML must contain one root, one N element, and at most one C element";
  const std::pair<const char*, std::string> cases[] = {
      {"", "decoded XML is empty or exceeds the size limit"},
      {"<R><N>\xFF</N></R>", "XML must be UTF-8"},
      {"<R><!-- <!DOCTYPE --><N/></R>", "DTD and entities are not allowed"},
      {"<S><N/></S>", "cks root differs from the XML root"},
      {"<R><N/></R><S></S>", "cks root differs from the XML root"},
      {"<S/>", "root XML element cannot be empty"},
      {"<R><N/></R><R/>", "root XML element cannot be empty"},
      {"<R><N/></R><R></R>", counts},
      {"<R><N/>", counts},
      {"<R></R>", counts},
      {"<R><N><N/></N></R>", counts},
      {"<R><C/><C/><N/></R>", counts},
      {"<R><N>&a;</N></R>", "custom XML entities are not allowed"},
      {"<R><N>&#0;</N></R>", "XML character reference is invalid"},
      {"<R><N a='&b;'/></R>", "attribute value is invalid"},
      {"<R><N a='1' a='2'/></R>", "XML attribute is invalid"},
      {"<R><N p:a='1'/></R>", "attribute namespace prefix is not declared"},
      {"<R><N></R>", "mismatched tag"},
  };
  for (const auto& [xml, message] : cases) {
    EXPECT_THAT(verdict(sign(xml)), StartsWith("500 " + message)) << xml;
    EXPECT_THAT(user->errors().back(), StartsWith(NOTICE + message));
  }
  EXPECT_THAT(user->dialogs(), IsEmpty());
}

TEST_F(SignXml, checks_the_fields) {
  std::string longest;
  for (int i = 0; i < 256; ++i) longest += "ế";
  const char* bad_id = "500 requestId is required and must not exceed 256 characters";
  const char* bad_node = "500 dataBV must contain one XML element name";
  const char* bad_path = "500 cks must have the form root/signature-container";
  const std::string data = base64(as_bytes(XML));
  const std::tuple<const char*, Json, const char*> cases[] = {
      {"requestId", longest, SIGNED},
      {"requestId", longest + " ", bad_id},
      {"requestId", " \u00A0", bad_id},
      {"serinumber", " ", "500 serinumber is required and must not exceed 256 characters"},
      {"filePath", " ", SIGNED},
      {"filePath", "/etc/passwd", "500 filePath signing is not supported; send XML in dataFile"},
      {"dataBV", JsonArray{" N ", "?"}, SIGNED},
      {"dataBV", JsonArray{}, bad_node},
      {"dataBV", JsonArray{"p:N"}, bad_node},
      {"dataBV", "N", "500 request JSON is invalid: "},
      {"cks", " R / _C-1.a ", SIGNED},
      {"cks", "R", bad_path},
      {"cks", "R/C/", bad_path},
      {"cks", "R/1C", bad_path},
      {"cks", "R/C><x", bad_path},
      {"dataFile", "\n" + data + " ", SIGNED},
      {"dataFile", data.substr(0, 4) + "\n" + data.substr(4), "500 dataFile is not valid Base64"},
      {"base64Cert", nullptr, "500 request JSON is invalid: "},
      {"more", nullptr, SIGNED},
  };
  for (const auto& [key, value, expected] : cases)
    EXPECT_THAT(verdict(sign(XML, {{key, value}})), StartsWith(expected)) << key << ' ' << write_json(value);

  const JsonArray in_order{"r", token.certificate_serial, "", data, "", JsonArray{"N"}, "R/C"};
  EXPECT_EQ(verdict(ask("POST", SIGN_XML, write_json(in_order))), SIGNED);
  EXPECT_EQ(verdict(ask("POST", SIGN_XML, "{}")),
            "500 request JSON is invalid: missing field `requestId` at line 1 column 2");
}

TEST_F(SignXml, the_serial_picks_the_token_also_as_a_decimal_number) {
  const auto second = backend->plug_in(make_identity({.serial_hex = "0100"}, 1), "2");
  EXPECT_TRUE(xmlsec_accepts(document_in(sign(XML, {{"serinumber", "256"}}))));
  EXPECT_EQ(last_request().token_id, second.token_id);
  EXPECT_EQ(user->dialogs().size(), 2u);  // the pairing and the PIN
  EXPECT_THAT(verdict(sign(XML, {{"serinumber", "257"}})),
              StartsWith("301 Chứng thư website yêu cầu (serial 257)"));
}

TEST_F(SignXml, tells_of_a_repeated_identifier_and_of_a_refusal) {
  EXPECT_EQ(verdict(sign(XML, {{"requestId", "r"}})), SIGNED);
  now = now.load() + 1s;
  EXPECT_EQ(verdict(sign(XML, {{"requestId", "r"}})),
            "500 clientRequestId is already bound to a different digest");
  user->follow([](const auto&) { return refusal(); });
  EXPECT_EQ(verdict(sign(XML)), "500 local operator rejected the signing request");
}

TEST_F(SignXml, hands_out_nothing_that_a_faulty_token_has_answered) {
  const auto answered = [&](const std::function<void(TokenSignature&)>& fault) {
    backend->tamper = [&](auto& signatures) { fault(signatures.front()); };
    return verdict(sign(XML));
  };
  EXPECT_EQ(answered([](auto& answer) { answer.algorithm = "rsa/sha-256"; }), SIGNED);
  EXPECT_EQ(answered([](auto& answer) { answer.algorithm = "RSA/SHA-1"; }),
            "500 USB token did not return an RSA/SHA-256 signature");
  EXPECT_EQ(answered([](auto& answer) { answer.signature.clear(); }),
            "500 token returned an empty signature");
  EXPECT_EQ(answered([](auto& answer) { answer.signer_serial = "01"; }),
            "500 USB token changed certificate during signing");
  EXPECT_EQ(answered([](auto& answer) { answer.signer_fingerprint = "01"; }),
            "301 USB token changed certificate during signing");
}

}  // namespace
}  // namespace vezuz_izev::testing
