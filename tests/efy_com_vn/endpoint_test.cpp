#include "signing/signing.hpp"
#include "tests/efy_com_vn/efy_test.hpp"
#include "tests/support/authority.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::HasSubstr;

TEST_F(Efy, admits_one_origin_in_one_spelling) {
  for (const HttpHeaders& headers :
       std::initializer_list<HttpHeaders>{{},
                                          {{"Origin", "null"}},
                                          {{"Origin", PORTAL + "/"}},
                                          {{"Origin", PORTAL + ":443"}},
                                          {{"Origin", "HTTPS" + PORTAL.substr(5)}},
                                          {{"Origin", PORTAL}, {"Origin", PORTAL}}})
    EXPECT_EQ(listener.handshake("/", headers), "403 Origin is not allowed");

  const HttpResponse accepted = listener.handshake_response("/", {{"Origin", PORTAL}});
  EXPECT_EQ(accepted.status, 101);
  EXPECT_EQ(accepted.headers.first("access-control-allow-origin"), PORTAL);
  EXPECT_EQ(accepted.headers.first("access-control-allow-private-network"), "true");
}

TEST_F(Efy, judges_the_host_before_everything) {
  EXPECT_EQ(listener.handshake("/plugin", {{"Host", "evil.vn"}}),
            R"(421 {"Description":"Invalid Host","Status":"error"})");
  EXPECT_EQ(listener.handshake("/plugin"), R"(404 {"Description":"Not found","Status":"error"})");
  EXPECT_EQ(listener.request("GET", "/").status, 400);
  EXPECT_EQ(listener.request("POST", "/").status, 405);
}

TEST_F(Efy, takes_text_frames_up_to_its_limit) {
  page.send_binary(GET_CERTIFICATE);
  EXPECT_EQ(page.next(),
            R"({"SvcName":"efy_Sign","Status":"error","Description":"Chỉ hỗ trợ JSON text frame"})");
  std::string longest = pdf_request("", Bytes((25 << 20) + 1));
  longest.resize(37'049'685, ' ');
  EXPECT_EQ(page.ask(longest), failed("PDF exceeds 26214400 bytes"));
  EXPECT_THAT(page.ask(longest + ' '), ::testing::AnyOf("peer_closed", "connection_ended"));
}

TEST_F(Efy, says_what_is_wrong_with_an_envelope) {
  const std::string not_json = "request is not valid JSON: ";
  for (const auto& [request, message] : Refusals{
           {"null", not_json + "invalid type: unit value, expected struct Envelope"},
           {"['efy_Sign','IHD']", not_json + "invalid type: sequence, expected struct Envelope"},
           {"{svcname:'efy_Sign',AppCode:'IHD'}", not_json + "missing field `SvcName`"},
           {"{SvcName:2.0,AppCode:null}", not_json + "invalid type: floating point `2.0`, expected a string"},
           {"{SvcName:'a',AppCode:'b',Data:null,Data:1}", not_json + "duplicate field `Data`"},
           {"{SvcName:'efy_sign',AppCode:'IHD'}", "unsupported EFY service"},
           {"{SvcName:'efy_Sign',AppCode:'BHXH'}", "efy_Sign requires AppCode IHD"},
           {"{SvcName:'efy_Sign',AppCode:'IHD',Data:null}", "Data is required"},
           {"{SvcName:'efy_Sign',AppCode:'IHD',Data:[]}", "Data.Extension is required"},
           {pdf_request("Extension:' pdf'"), "unsupported signing format:  pdf"}})
    EXPECT_EQ(page.ask(request), failed(message)) << request;

  EXPECT_EQ(page.ask("{SvcName:'efy_GetCertificate',AppCode:'bhxh'}"),
            failed("efy_GetCertificate requires AppCode BHXH", "efy_GetCertificate"));
  EXPECT_THAT(page.ask(std::string(100'000, '[') + "efy_GetCertificate"),
              ::testing::StartsWith(R"({"SvcName":"efy_GetCertificate","Status":"error","Description":")" +
                                    not_json));
}

TEST_F(Efy, finds_the_first_fault_of_a_filing_before_any_dialog) {
  const std::string pdf = "invalid PDF signing request: ", xml = "invalid XML signing request: ";
  for (const auto& [request, message] : Refusals{
           {"{SvcName:'efy_Sign',AppCode:'IHD',Data:{Extension:'XML'}}", xml + "missing field `IdSession`"},
           {"{SvcName:'efy_Sign',AppCode:'IHD',Data:{Extension:'Pdf',Taxcode:[]}}",
            pdf + "invalid type: sequence, expected a string"},
           {pdf_request("Name:1,Content:null"), pdf + "invalid type: unit value, expected a string"},
           {pdf_request("Alignment:null,NodeSign:1,PageSign:2"),
            pdf + "invalid type: integer `2`, expected a string"},
           {xml_request("", "Alignment:1,NodeSign:true"),
            xml + "invalid type: boolean `true`, expected a string"},
           {pdf_request("Content:'!',Name:''"), "IdSession and Name are required"},
           {pdf_request("IdSession:'" + std::string(129, 'a') + "'"), "IdSession and Name are required"},
           {pdf_request("IdSession:'" + std::string(128, 'a') + "',Content:'JVBERi0'"),
            "Content is invalid Base64"},
           {pdf_request("Taxcode:''", as_bytes(" %PDF-1.7")), "Content must contain a PDF document"},
           {pdf_request("Taxcode:'0101234567-001',DateSign:''"), "Taxcode has an invalid format"},
           {pdf_request("Taxcode:'010123456'"), "Taxcode has an invalid format"},
           {xml_request("", "Taxcode:'010123456700100',NodeSign:''"), "Taxcode has an invalid format"},
           {xml_request("<a>\xFF<!DOCTYPE"), "Content must contain UTF-8 XML"},
           {xml_request("<a><!-- <!DOCTYPE --></a>", "Taxcode:''"), "DTD and entities are not allowed"},
           {xml_request("", "NodeSign:'//',DateSign:''"), "NodeSign must identify an XML element"},
           {xml_request("", "DateSign:''"), "DateSign has an invalid format"}})
    EXPECT_EQ(page.ask(request), failed(message)) << request;
  EXPECT_TRUE(user->dialogs().empty());
}

TEST_F(Efy, shows_and_quotes_only_the_beginning_of_an_endless_text) {
  const std::string endless = "'" + std::string(1 << 20, 'a') + "'";
  for (const std::string& request : {endless, pdf_request("Extension:" + endless)})
    EXPECT_LT(page.ask(request).size(), 2000);
  for (const std::string& request :
       {xml_request("<Hoso><CKy/></Hoso>", "Name:" + endless), pdf_request("Name:" + endless)}) {
    EXPECT_EQ(text_at(parse_json(page.ask(request)).value(), {"Data", "Name"}).size(), 1 << 20);
    EXPECT_LT(user->dialogs().back().content->size(), 3000);
  }
}

TEST_F(Efy, reads_dates_leniently_but_wants_a_real_one) {
  backend->unplug(token.token_id);
  const auto answer_to = [&](const std::string& date) {
    return page.ask(pdf_request("DateSign:'" + date + "'"));
  };
  for (const char* date :
       {"2024-02-29 23:59:60", "2024-1-5 7:3:9", " 24- 01-0507:\u00A003: 09", "+12000-2-29 0:0:0"})
    EXPECT_EQ(answer_to(date), failed("no USB token certificate is available")) << date;
  for (const char* date :
       {"2100-02-29 10:00:00", "2024-05-02T08:30:00", "2024-05-02 08:30:00Z", "2024-05-02 08:30:00 ",
        "2024 -05-02 08:30:00", "12000-2-29 0:0:0", "2024-13-02 08:30:00", "2024-05-02 24:00:00",
        "2024-05-02 08:60:00", "2024-05-02 08:30:61", "2024-05-02 08:30:000", "2024-05-02 08:30"})
    EXPECT_EQ(answer_to(date), failed("DateSign has an invalid format")) << date;
}

TEST_F(Efy, describes_a_certificate_in_vietnamese_time) {
  const Issued issued = Issued::root(authority("CA Thử"))
                            .issue({.name = "Công ty A, MST:0101234567-001",
                                    .serial_hex = "C401",
                                    .valid_from = "20240131170559Z",
                                    .valid_until = "23001231000000Z",
                                    .key = make_identity().key});
  backend->plug_in({*Certificate::parse(issued.der)});
  EXPECT_EQ(
      page.ask("/* JSON5 */ {SvcName:'efy_GetCertificate', AppCode:'BHXH', Data:0x10,}"),
      R"({"SvcName":"efy_GetCertificate","Status":"success","Description":"","Data":{"SerialNumber":"00C401",)"
      R"("Issuer":"C=VN, CN=CA Thử","FriendlyName":"Công ty A, MST:0101234567-001","MST":"0101234567","CMND":"",)"
      R"("DateFrom":"2024-02-01 00:05.000","DateTo":"2300-12-31 07:00.000","CertContent":")" +
          issued.base64() + R"("}})");
  EXPECT_EQ(user->dialogs().size(), 1);  // the pairing
}

TEST_F(Efy, says_why_there_is_no_certificate) {
  const auto refused = [](std::string_view message) { return failed(message, "efy_GetCertificate"); };
  backend->unplug(token.token_id);
  EXPECT_EQ(page.ask(GET_CERTIFICATE), refused("Chưa chọn chữ ký số!"));

  const auto elliptic = backend->plug_in({*Certificate::parse(Issued::root({.name = "B"}).der)});
  backend->plug_in(make_identity(), "2");
  user->follow([&](const ConfirmationRequest&) { return choice_of(elliptic.token_id); });
  EXPECT_EQ(page.ask(GET_CERTIFICATE), refused("EFY requires an RSA certificate"));
  EXPECT_EQ(user->dialogs().back().title, "EFY-eBHXH yêu cầu chọn chứng thư số");
  user->follow([](const ConfirmationRequest&) { return refusal(); });
  EXPECT_EQ(page.ask(GET_CERTIFICATE), refused("local operator rejected certificate selection"));
}

TEST_F(Efy, is_busy_while_the_person_thinks) {
  user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  page.send(GET_CERTIFICATE);
  ASSERT_TRUE(user->wait_for_dialogs(1));
  const std::string busy = failed("Một yêu cầu ký khác đang được xử lý");
  EXPECT_EQ(page.ask(GET_CERTIFICATE), busy);
  page.send_binary("x");
  EXPECT_EQ(page.next(), busy);
  user->answer(user->dialogs()[0].id, approval());
  EXPECT_THAT(page.next(), HasSubstr(token.certificate_serial));
}

TEST_F(Efy, cancels_the_signature_of_a_page_that_leaves) {
  page.ask(GET_CERTIFICATE);
  user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  for (const std::string& request : {xml_request(), pdf_request()}) {
    const std::size_t dialogs = user->dialogs().size();
    Page leaving = listener.open("/", {{"Origin", PORTAL}});
    leaving.send(request);
    ASSERT_TRUE(user->wait_for_dialogs(dialogs + 1));
    leaving.leave();
    EXPECT_TRUE(wait_until([&] {
      return user->open_dialogs() == 0 && PdfSigningLock::take({.service = service}, false) &&
             service->store->list_recent_requests(1)->at(0).error_code == "request_cancelled";
    }));
  }
}

}  // namespace
}  // namespace vezuz_izev
