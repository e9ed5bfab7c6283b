#include "tests/epayment247/epayment_test.hpp"
#include "tests/support/workbench.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

TEST_F(Epayment, serves_the_authorities_the_maker_and_this_machine) {
  for (const char* origin : {"https://a.b.customs.gov.vn:443", "https://thuedientu.gdt.gov.vn",
                             "https://ky.zarvo.example", "http://127.0.0.1:5173", "https://[::1]:8443"})
    EXPECT_EQ(listener.handshake("/cmcplugin", {{"Origin", origin}}), "101") << origin;

  const auto refused = [](const std::string& message) {
    return R"(403 {"code":"OriginNotAllowed","message":")" + message + R"(","status":false})";
  };
  for (const char* origin :
       {"https://epayment.customs.gov.vn:8443", "https://customs.gov.vn", "https://dichvucong.gdt.gov.vn",
        "http://ky.zarvo.example", "http://localhost.vn"})
    EXPECT_EQ(listener.handshake("/cmcplugin", {{"Origin", origin}, {"Origin", PORTAL}}),
              refused("EPayment247 endpoint accepts epayment.customs.gov.vn, *.zarvo.example, or local "
                      "loopback origins"))
        << origin;
  for (const char* origin : {"null", "", "https://cổng.vn"})
    EXPECT_EQ(listener.handshake("/cmcplugin", {{"Origin", origin}}), refused("website Origin is invalid"));

  listener.open("/cmcplugin").ask(command(1));
  EXPECT_EQ(user->dialogs().at(0).website, "http://localhost");
}

TEST_F(Epayment, judges_the_host_inside_the_upgrade) {
  const HttpHeaders rebound{{"Host", "localhost:1"}, {"Origin", "null"}};
  EXPECT_EQ(
      listener.handshake("/cmcplugin", rebound),
      R"(421 {"code":"InvalidHost","message":"loopback API requires Host localhost or 127.0.0.1","status":false})");
  EXPECT_EQ(listener.handshake("/", rebound), R"(404 {"error":{"code":"not_found","message":"not found"}})");
  EXPECT_EQ(listener.request("GET", "/cmcplugin", rebound).status, 400);
  EXPECT_EQ(listener.request("POST", "/cmcplugin", rebound).status, 405);
}

TEST_F(Epayment, says_nothing_to_what_it_cannot_use) {
  const auto with_item = [](const std::string& second) {
    return R"({"id":2,"callback":"","data":[{"index":0,"type":"txt","input":""},)" + second + "]}";
  };
  for (const std::string& request : std::initializer_list<std::string>{
           "{", R"([0,"cb"])", R"({"id":0})", R"({"id":0,"callback":5})", R"({"id":"0","callback":""})",
           R"({"id":0.0,"callback":""})", command(5), command(-1), command(2), R"({"id":4,"callback":""})",
           R"({"id":4,"callback":"","data":{}})", with_item("1"),
           command(4, JsonArray(1000, item("xml", "")), {{"transacionid", std::string(20000, 'x')}}),
           command(4, JsonArray(1000, item("xml", "")), {{"uri", '#' + std::string(20000, 'x')}}),
           with_item(R"({"index":1,"type":"pdf","input":""})"), with_item(R"({"index":1,"type":"txt"})"),
           with_item(R"({"index":9223372036854775808,"type":"txt","input":""})")}) {
    page.send(request);
    page.send_binary(command(0));
    EXPECT_EQ(page.ask(R"({"id":9,"id":0,"callback":" ký*","data":1})"), "1504* ký*") << request;
  }
  EXPECT_TRUE(user->dialogs().empty());

  std::string longest = command(0);
  longest.resize(16 << 20, ' ');
  EXPECT_EQ(page.ask(longest), "1504*cb");
  EXPECT_THAT(page.ask(longest + ' '), ::testing::AnyOf("peer_closed", "connection_ended"));
}

TEST_F(Epayment, swallows_requests_during_the_choice_and_keeps_those_during_signing) {
  user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  page.send(command(1));
  ASSERT_TRUE(user->wait_for_dialogs(1));
  // Far more than the connection can hold: once it is sent, the request before it has been read.
  page.send(R"({"id":0,"callback":"lost"})");
  for (int count = 0; count < 4; ++count) page.send_binary(std::string(16 << 20, ' '));
  user->answer(user->dialogs()[0].id, approval());
  EXPECT_THAT(page.next(), HasSubstr(token.certificate_serial));
  EXPECT_EQ(page.ask(command(0)), "1504*cb");

  page.send(command(2, {item("txt", "a")}));
  ASSERT_TRUE(user->wait_for_dialogs(2));
  page.send(R"({"id":0,"callback":"kept"})");
  page.send_binary(std::string(16 << 20, ' '));
  user->answer(user->dialogs()[1].id, approval(PIN));
  EXPECT_THAT(page.next(), HasSubstr(R"(\"code\":0,)"));
  EXPECT_EQ(page.next(), "1504*kept");
}

TEST_F(Epayment, describes_a_certificate_in_local_time) {
  set("TZ", "ICT-7");
  const auto from_now = [](const char* time) {
    return std::chrono::floor<std::chrono::hours>(*parse_rfc3339(time) - system_time());
  };
  const Certificate certificate = make_identity({.common_name = "Công ty \"A\", B",
                                                 .serial_hex = "0A3F",
                                                 .valid_from = from_now("2024-03-04T22:00:00Z"),
                                                 .valid_until = from_now("9999-12-30T22:00:00Z")})
                                      .certificate;
  backend->plug_in({certificate});
  const auto time_of = [](UtcTime time) { return format_utc(time + std::chrono::hours(7), "%T"); };
  EXPECT_EQ(page.ask(command(1)),
            R"({"base64":")" + base64(certificate.der()) +
                R"(","issuerCN":"FPT-CA Thử Nghiệm","keybase64":")" + base64(certificate.public_key_der()) +
                R"(","serial":"A3F","subjectCN":"Công ty \"A\", B","vaildTo":"31/12/9999 )" +
                time_of(*certificate.not_after()) + R"(","validFrom":"05/03/2024 )" +
                time_of(*certificate.not_before()) + R"("}*cb)");
}

TEST_F(Epayment, gives_every_item_the_reason_why_there_is_no_certificate) {
  const JsonArray items{item("TXT", "a", 4294967297), item("Xml", "not read", -3)};
  const auto all_fail = [](int code, const char* message) {
    return ElementsAre(failed(code, message, "txt", 1), failed(code, message, "xml", -3));
  };
  EXPECT_THAT(sign(page, 2, items, {{"serial", "xyz"}}),
              all_fail(1, "certificate serial must be hexadecimal"));

  user->follow([](const ConfirmationRequest&) { return refusal(); });
  EXPECT_THAT(sign(page, 4, items, {{"serial", "01"}}),
              all_fail(3, "local operator rejected certificate selection"));
  EXPECT_THAT(*user->dialogs().back().content, HasSubstr("hiện không có trên USB"));
  Page stranger = listener.open("/cmcplugin");
  EXPECT_THAT(sign(stranger, 2, items), all_fail(6, "local operator rejected this website"));
  EXPECT_EQ(stranger.ask(command(1)), "*cb");
}

TEST_F(Epayment, does_not_know_shared_tokens) {
  RemoteTokenEntry shared{.token = token, .origins = {PORTAL}};
  shared.token.token_id = "remote:1";
  shared.token.remote = true;
  service->remote_tokens->entries["remote:1"] = shared;
  backend->unplug(token.token_id);
  EXPECT_EQ(sign_xml("<a></a>"), failed(2, "no local USB token certificate is available", "xml"));
}

TEST_F(Epayment, takes_only_rsa_certificates) {
  const Workbench bench;
  bench.run(
      "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=a -outform DER -out "
      "der");
  backend->plug_in({Certificate::parse(bench.read("der")).value()});
  EXPECT_EQ(page.ask(command(1)), "*cb");
  EXPECT_EQ(sign_xml("<a></a>"), failed(2, "certificate key must be RSA", "xml"));
}

TEST_F(Epayment, hands_over_the_regular_file_that_the_person_chooses) {
  EXPECT_EQ(page.ask(command(3)), "{}*cb");
  user->choose_file("/dev/zero");
  EXPECT_EQ(page.ask(command(3)), "{}*cb");
  write(home / "tờ khai\xFF", "100 ₫");
  user->choose_file(home / "tờ khai\xFF");
  EXPECT_EQ(page.ask(command(3)),
            R"({"base64":"MTAwIOKCqw==","path":")" + home.native() + "/tờ khai\uFFFD\"}*cb");
  EXPECT_EQ(user->file_choosers().back(), FileChooserMode::any_file);
}

}  // namespace
}  // namespace vezuz_izev
