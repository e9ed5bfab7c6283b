#include <sys/utsname.h>

#include <fstream>

#include "tests/vnpt/vnpt_test.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::HasSubstr;

TEST_F(Vnpt, lets_no_website_pass_as_a_local_program) {
  const auto refused = [](const std::string& message) {
    return R"(403 {"code":"OriginNotAllowed","message":")" + message + R"("})";
  };
  for (const char* origin : {"null", "", "https://cổng.vn"})
    EXPECT_EQ(listener.handshake("/plugin", {{"Origin", origin}}), refused("website Origin is invalid"));
  EXPECT_EQ(listener.handshake("/plugin", {{"Origin", "file:///a"}}),
            refused("website Origin must use HTTP or HTTPS"));
  Page program = listener.open("/plugin");
  call(program, 34);
  EXPECT_EQ(user->dialogs().at(0).website, "http://localhost");
}

TEST_F(Vnpt, judges_the_host_inside_the_upgrade) {
  const HttpHeaders rebound{{"Host", "evil.vn"}, {"Origin", "null"}};
  EXPECT_EQ(listener.handshake("/plugin", rebound),
            R"(421 {"code":"InvalidHost","message":"loopback API requires Host localhost or 127.0.0.1"})");
  EXPECT_EQ(listener.handshake("/", rebound), R"(404 {"error":{"code":"not_found","message":"not found"}})");
  EXPECT_EQ(listener.request("GET", "/plugin", rebound).status, 400);
  EXPECT_EQ(listener.request("POST", "/plugin", rebound).status, 405);
}

TEST_F(Vnpt, answers_small_questions_without_the_person) {
  EXPECT_EQ(page.ask(R"([11," ký "])"), "1.0.2.7* ký ");
  EXPECT_EQ(page.ask(R"([11," \t",[],null])"), "1.0.2.7*callbackDefault");
  EXPECT_EQ(page.ask(R"({"other":{},"domain":"a.vn","funcCallback":"f","functionID":4294967295})"),
            failed(5, "VNPT functionID 4294967295 is not supported yet") + "*f");
  for (const int function : {7, 13, 23, 35, 36, 37, 40})
    EXPECT_EQ(call(page, function, {"x"}), "1") << function;
  utsname system{};
  ::uname(&system);
  EXPECT_EQ(call(page, 39),
            std::string(R"({"arch":"x86_64","hostname":")") + system.nodename + R"(","os":"linux"})");

  std::string longest = R"([11,"f"])";
  longest.resize(32 << 20, ' ');
  EXPECT_EQ(page.ask(longest), "1.0.2.7*f");
  EXPECT_THAT(page.ask(longest + ' '), ::testing::AnyOf("peer_closed", "connection_ended"));
  EXPECT_TRUE(user->dialogs().empty());
}

TEST_F(Vnpt, says_nothing_to_what_it_cannot_use) {
  for (const std::string& request :
       std::initializer_list<std::string>{"{",
                                          "[11]",
                                          R"(["11","cb"])",
                                          R"([11.0,"cb"])",
                                          R"([-1,"cb"])",
                                          R"([4294967296,"cb"])",
                                          R"([11,"cb",null])",
                                          R"([11,"cb",[1]])",
                                          R"([11,"cb",[],1])",
                                          R"([11,"cb",[],null,null])",
                                          R"({"functionID":11})",
                                          R"({"functionID":11,"functionID":11,"funcCallback":"cb"})",
                                          command(2),
                                          command(9, {" "}),
                                          command(12, {"AAAA", "{} x"}),
                                          command(8, {"[]"}),
                                          command(8, {R"(["a",1])", "hash"}),
                                          command(8, {"[]", "hash", "", "", "{"}),
                                          command(10, {R"([["a","hash"]])"}),
                                          command(10, {R"([{"data":"a"}])"}),
                                          command(10, {R"([{"data":"a","type":"hash","type":"pdf"}])"})}) {
    page.send(request);
    page.send_binary(command(11));
    EXPECT_EQ(page.ask(R"([7,"next"])"), "1*next") << request;
  }
}

TEST_F(Vnpt, drops_requests_while_the_person_thinks) {
  user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  page.send(command(34));
  ASSERT_TRUE(user->wait_for_dialogs(1));
  // Far more than the connection can hold: once it is sent, the request before it has been read.
  page.send(R"([11,"lost"])");
  for (int count = 0; count < 4; ++count) page.send_binary(std::string(16 << 20, ' '));
  user->answer(user->dialogs()[0].id, approval());
  EXPECT_EQ(page.next(), "1*cb");
  EXPECT_EQ(page.ask(R"([7,"next"])"), "1*next");
}

TEST_F(Vnpt, describes_a_certificate) {
  backend->unplug(token.token_id);
  const Certificate certificate =
      make_identity({.common_name = "Công ty A", .serial_hex = "C401"}).certificate;
  const std::string subject = "C=VN, O=Thử Nghiệm, CN=Công ty A, UID=MST:0101234567";
  backend->plug_in({certificate});
  const std::string reply = call(page, 0, {"true", "0xc4:01"});
  EXPECT_EQ(user->dialogs().size(), 1);  // the pairing
  EXPECT_EQ(call(page, 45), "[" + reply + "]");

  const Json object = parse_json(reply).value();
  EXPECT_EQ(reply, write_sorted_json(object));
  EXPECT_EQ(object.object()->members().size(), 14);
  for (const auto& [key, value] : std::initializer_list<std::pair<std::string_view, std::string>>{
           {"base64", base64(certificate.der())},
           {"certBase64", base64(certificate.der())},
           {"certificateBase64", base64(certificate.der())},
           {"issuer", certificate.issuer()},
           {"issuerCN", "FPT-CA Thử Nghiệm"},
           {"issuerDN", certificate.issuer()},
           {"publicKeyBase64", base64(joined({Bytes{0}, certificate.rsa_public_key()->modulus}))},
           {"serial", "00C401"},
           {"serialNumber", "00C401"},
           {"subject", subject},
           {"subjectCN", "Công ty A"},
           {"subjectDN", subject}})
    EXPECT_EQ(text_at(object, {key}), value) << key;
}

TEST_F(Vnpt, writes_dates_in_english_with_a_padded_day) {
  const auto from_now = [](const char* time) {
    return std::chrono::floor<std::chrono::hours>(*parse_rfc3339(time) - system_time());
  };
  backend->plug_in(make_identity(
      {.valid_from = from_now("2024-05-03T12:00:00Z"), .valid_until = from_now("9999-12-31T12:00:00Z")}));
  const Json object = parse_json(call(page, 0)).value();
  EXPECT_THAT(text_at(object, {"validFrom"}), ::testing::MatchesRegex("May  3 1.:..:.. 2024 \\+00:00"));
  EXPECT_THAT(text_at(object, {"validTo"}), ::testing::MatchesRegex("Dec 31 1.:..:.. 9999 \\+00:00"));
}

TEST_F(Vnpt, has_the_person_choose_when_the_serial_is_not_there) {
  EXPECT_THAT(call(page, 0, {"", "01"}), HasSubstr(token.certificate_serial));
  EXPECT_THAT(*user->dialogs().back().content, HasSubstr("hiện không có trên USB"));
  EXPECT_EQ(call(page, 0, {"", "xyz"}), failed(2, "certificate serial must be hexadecimal"));

  user->follow([](const ConfirmationRequest&) { return refusal(); });
  EXPECT_EQ(call(page, 0, {"", "01"}), failed(11, "local operator rejected certificate selection"));
  Page stranger = listener.open("/plugin", {{"Origin", "https://other.example"}});
  EXPECT_EQ(call(stranger, 34), "11");
  for (const int function : {0, 5, 45})
    EXPECT_EQ(call(stranger, function), failed(11, "local operator rejected this website")) << function;
  EXPECT_TRUE(user->file_choosers().empty());
}

TEST_F(Vnpt, does_not_know_shared_tokens) {
  RemoteTokenEntry shared{.token = token, .origins = {PORTAL}};
  shared.token.token_id = "remote:1";
  shared.token.remote = true;
  service->remote_tokens->entries["remote:1"] = shared;
  backend->unplug(token.token_id);
  EXPECT_EQ(call(page, 34), "8");
  for (const int function : {0, 45})
    EXPECT_EQ(call(page, function), failed(8, "no local USB token certificate is available"));
}

TEST_F(Vnpt, hands_over_the_regular_file_that_the_person_chooses) {
  EXPECT_EQ(call(page, 5), "");
  user->choose_file("/dev/zero");
  EXPECT_EQ(call(page, 5), "");
  const std::filesystem::path file = std::filesystem::path(::testing::TempDir()) / (new_uuid() + " tờ khai");
  std::ofstream(file) << "100 ₫";
  user->choose_file(file);
  EXPECT_EQ(call(page, 5), base64(as_bytes("100 ₫")));
  EXPECT_EQ(user->file_choosers().back(), FileChooserMode::any_file);
  std::filesystem::remove(file);
}

}  // namespace
}  // namespace vezuz_izev
