#include "settings/settings.hpp"
#include "tests/dvc/dvc_test.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::ElementsAre;

TEST_F(TaxPortal, admits_only_the_portals) {
  const std::string filing(settings::TAX_FILING_ORIGIN);
  const std::string other_origin = R"(403 {"CODE":"INVALID_ORIGIN","SUCCESS":"FALSE"})";
  const std::pair<HttpHeaders, std::string> cases[] = {
      {{{"Host", "LOCALHOST"}}, "101"},
      {{{"Origin", filing}}, "101"},
      {{{"Origin", "https://pus.customs.gov.vn"}}, "101"},
      {{{"Origin", "https://customs.gov.vn"}}, other_origin},
      {{{"Origin", "null"}}, other_origin},
      {{{"Origin", filing}, {"Origin", filing}}, other_origin},
      {{{"Host", "localhost:1"}}, R"(421 {"CODE":"INVALID_HOST","SUCCESS":"FALSE"})"},
  };
  for (const auto& [headers, answer] : cases)
    EXPECT_EQ(listener.handshake("/plugin/sign", headers), answer) << headers.begin()->value;
  EXPECT_EQ(listener.handshake("/plugin/sign/"), R"(404 {"CODE":"NOT_FOUND","SUCCESS":"FALSE"})");
  EXPECT_THAT(user->errors(), ::testing::IsEmpty());
}

TEST_F(TaxPortal, takes_text_frames_of_up_to_a_mebibyte) {
  page.send_binary("{}");
  EXPECT_EQ(page.next(), failed("", "JSON text frames only"));
  EXPECT_THAT(user->errors(), ElementsAre("Dịch vụ công Thuế: JSON text frames only"));

  std::string request = R"({"CODE":"CHECK_VERSION","ROOT_URL":""})";
  request.resize(1 << 20, ' ');
  EXPECT_EQ(page.ask(request),
            R"({"RESULT":"SUCC","IS_UPDATE":"N","CODE":"CHECK_VERSION","SUCCESS":"TRUE"})");
  EXPECT_THAT(page.ask(request + ' '), ::testing::AnyOf("peer_closed", "connection_ended"));
}

TEST_F(TaxPortal, answers_the_first_fault_of_a_request_under_its_own_code) {
  const std::string form = "<R><D/></R>", url = "https://portal.example/upload";
  const std::string bad_path = "GDT_SIGN_PATH contains unsupported XPath syntax";
  const std::string bad_chunk = "CHUNKSIZE must be a positive integer string";
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"{", "", "request is not valid JSON"},
      {"[]", "", "request must be a JSON object"},
      {R"({"CODE":2})", "", "CODE must be a string"},
      {R"({"CODE":"cer_002"})", "cer_002",
       "unsupported CODE cer_002; supported codes are CHECK_VERSION, CER_002, CHOOSE_FILE, NTDT_CER_001, "
       "OFFLINE_XML_SIGN_002, OFFLINE_XML_SIGN_003"},
      {R"({"CODE":"CHECK_VERSION"})", "", "ROOT_URL must be a string"},

      {registration(form, {{"GDT_SIGN_PATH", "/R/"}}), "", "GDT_SIGN_PATH must be an absolute element path"},
      {registration(form, {{"GDT_SIGN_PATH", "/R"}, {"BANK_SIGN_PATH", " "}}), "", bad_path},
      {registration(form, {{"BANK_SIGN_PATH", " "}}), REGISTER, "BANK_SIGN_PATH must be empty"},
      {registration(form, {{"check_tin", "TRUE"}}), REGISTER, "CHECK_TIN must equal false"},
      {registration(form, {{"Check_tin", " true"}}), REGISTER, "CHECK_TIN must equal true or false"},
      {registration("\xFF", {{"CHECK_TIN", " "}, {"check_tin", true}}), REGISTER,
       "BASE64_VALUE must contain UTF-8 XML"},
      {registration(form, {{"BASE64_VALUE", "PFIv\nPg=="}}), REGISTER, "BASE64_VALUE is invalid"},
      {registration("<R><!--<!ENTITY--></R>"), REGISTER, "DTD and entities are not allowed"},
      {registration("<X/>", {{"TIN_VALID", ""}}), REGISTER, "TIN_VALID has an invalid format"},
      {registration("<X></X>", {{"TIMEZONE_SIGNING", "UTC"}}), "",
       "GDT_SIGN_PATH root differs from XML root"},
      {registration(form, {{"TIMEZONE_SIGNING", "UTC"}}), REGISTER,
       "TIMEZONE_SIGNING must equal Asia/Ho_Chi_Minh"},
      {registration("<R><D><mst>0109999999</mst></D></R>", {{"SERIAL_NUMBER", 1}}), REGISTER,
       "TIN_VALID differs from XML MST"},
      {registration(form, {{"DATE_SIGNING", nullptr}}), "", "DATE_SIGNING must be a string"},

      {signing({{"CHECK_CERT_SERIAL", 1}}), SIGN, "CHECK_CERT_SERIAL must equal true or false"},
      {signing({{"CHECK_CERT_SERIAL", true}}), SIGN,
       "SERIAL_NUMBER must be provided when CHECK_CERT_SERIAL is true"},
      {signing({{"CHECK_TIN", true}, {"TIN_VALID", " "}}), SIGN,
       "TIN_VALID must be provided when CHECK_TIN is true"},
      {signing({{"TIN_VALID", "0100109106-001"}}), SIGN, "TIN_VALID has an invalid format"},
      {signing({{"TIN_VALID", ""}, {"XPATH_SIGN", "/R/S[1]"}}), "", bad_path},
      {signing(), SIGN, "cannot read local XML file: No such file or directory"},
      {signing({{"URL_FILE_NAME", "/dev/zero"}}), SIGN, "cannot read local XML file: Not a regular file"},

      {upload(url, {{"CHUNKSIZE", 5}}), UPLOAD, "CHUNKSIZE must be a non-empty string"},
      {upload("ftp://a/", {{"CHUNKSIZE", "0"}}), UPLOAD, bad_chunk},
      {upload(url, {{"CHUNKSIZE", "18446744073709551616"}}), UPLOAD, bad_chunk},
      {upload("ws://a/"), UPLOAD, "REQUEST_URL_ACTION must be a valid HTTP(S) URL"},
      {upload(url, {{"COOKIE_VALUE", ""}, {"COOKIE_NAME", " "}}), UPLOAD,
       "COOKIE_NAME must be a non-empty string"},
      {upload(url, {{"URL_FILE_NAME", home.native()}}), UPLOAD, "cannot read the locally signed XML file"},
  };
  for (const auto& [request, code, message] : cases) {
    EXPECT_EQ(page.ask(request), failed(code, message)) << request;
    EXPECT_EQ(user->errors().back(), "Dịch vụ công Thuế: " + message);
  }
  EXPECT_EQ(user->dialogs().size(), 0);
}

TEST_F(TaxPortal, describes_the_chosen_certificate) {
  const Identity identity = make_identity({.serial_hex = "8F01"});
  const Certificate& certificate = identity.certificate;
  backend->plug_in(identity);
  const Json reply = parse_json(page.ask(R"({"CODE":"CER_002"})")).value();
  EXPECT_THAT(text_at(reply, {"CERT_SUBJECT"}),
              ::testing::EndsWith("Thử Nghiệm, OID(0.9.2342.19200300.100.1.1)=MST:0101234567"));
  EXPECT_EQ(write_json(reply), write_json(JsonObject{
                                   {"CERT_CHAIN", ""},
                                   {"PIN_CODE", ""},
                                   {"CERT", base64(certificate.der())},
                                   {"HEX_SERIAL", "008F01"},
                                   {"CERT_ISSUER", certificate.issuer()},
                                   {"NGAY_HHAN", format_utc(*certificate.not_after(), "%d/%m/%Y")},
                                   {"CERT_SUBJECT", text_at(reply, {"CERT_SUBJECT"})},
                                   {"NGAY_HLUC", format_utc(*certificate.not_before(), "%d/%m/%Y")},
                                   {"CODE", "CER_002"},
                                   {"SUCCESS", "TRUE"},
                               }));
  EXPECT_EQ(user->dialogs().at(0).website, settings::TAX_PUBLIC_SERVICE_ORIGIN);
}

TEST_F(TaxPortal, tells_which_file_was_chosen) {
  const std::string choose = R"({"CODE":"CHOOSE_FILE"})";
  const std::string none =
      R"({"TKHAI_FORMAT":"","FULL_PATH_URL":"","FILE_NAME":"","CODE":"CHOOSE_FILE","SUCCESS":"FALSE"})";
  EXPECT_EQ(page.ask(choose), none);
  user->choose_file("/home/\xFF/tờ khai.xml");
  EXPECT_EQ(page.ask(choose), R"({"TKHAI_FORMAT":"9","FULL_PATH_URL":"/home/�/tờ khai.xml",)"
                              R"("FILE_NAME":"tờ khai.xml","CODE":"CHOOSE_FILE","SUCCESS":"TRUE"})");
  EXPECT_THAT(user->file_choosers(), ::testing::Each(FileChooserMode::xml_document));

  user->close_window();
  EXPECT_EQ(page.ask(choose), none);
  EXPECT_THAT(user->errors(), ElementsAre("Dịch vụ công Thuế: không thể mở hộp thoại chọn tệp (the native "
                                          "confirmation UI is not available)"));
}

TEST_F(TaxPortal, is_busy_while_the_person_thinks_and_takes_its_dialog_along_when_it_leaves) {
  page.ask(R"({"CODE":"CER_002"})");
  const long holders_of_service = service.use_count();  // the page's session is one
  write(file, "<R><D/><S/></R>");
  user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  page.send(signing());
  ASSERT_TRUE(user->wait_for_dialogs(2));

  const std::string busy = failed(SIGN, "another signing request is already in progress");
  EXPECT_EQ(page.ask(R"({"CODE":"CHECK_VERSION","ROOT_URL":""})"), busy);
  page.send_binary("?");
  EXPECT_EQ(page.next(), busy);

  page.leave();
  ASSERT_TRUE(wait_until([&] { return service.use_count() < holders_of_service; }));
  EXPECT_EQ(user->open_dialogs(), 0);
  EXPECT_EQ(user->errors().size(), 2);
  EXPECT_EQ(service->store->list_recent_requests(9).value().at(0).error_code, "request_cancelled");
  EXPECT_EQ(read(file), "<R><D/><S/></R>");
}

}  // namespace
}  // namespace vezuz_izev::testing
