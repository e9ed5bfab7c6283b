#include "tests/ct_hub/portal.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::testing {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::MatchesRegex;
using ::testing::StartsWith;

std::string allowed_origin(const HttpResponse& response) {
  return std::string(response.headers.first("access-control-allow-origin").value_or("(none)"));
}

TEST_F(CtHub, answers_only_under_a_loopback_name) {
  for (const char* host : {"evil.example", "127.0.0.1:1", "[::1]"}) {
    const auto response = listener.request("GET", "/nowhere", {{"Host", host}});
    EXPECT_EQ(response.status, 421u) << host;
    EXPECT_EQ(response.body, R"({"data":"","message":"INVALID_HOST","status":500})");
    EXPECT_FALSE(response.headers.first("access-control-allow-methods"));
  }
  EXPECT_EQ(listener.request("OPTIONS", GET_CERT, {{"Host", "LOCALHOST"}, {"Host", "second"}}).status, 200u);
}

TEST_F(CtHub, knows_six_spellings_and_no_other) {
  for (const char* path : {"/api/hubclient/GetCert", "/api/HubClient/GetCert"})
    for (const char* method : {"GET", "POST"})
      EXPECT_EQ(verdict(ask(method, path, "{")), "200 SUCCESS") << path;
  for (const char* path : {"/api/hubclient/signxml", "/api/hubclient/SignXml", "/api/HubClient/signxml",
                           "/api/HubClient/SignXml"}) {
    EXPECT_EQ(ask("GET", path).body,
              R"({"status":500,"message":"signxml requires a JSON POST body","data":""})");
    EXPECT_THAT(verdict(ask("POST", path, "{")), StartsWith("500 request JSON is invalid: ")) << path;
    EXPECT_EQ(verdict(ask("PUT", path)), "HTTP 405");
  }
  const auto unknown =
      listener.request("PUT", "/api/hubclient/getcert", {{"Origin", "https://evil.example"}});
  EXPECT_EQ(unknown.status, 200u);
  EXPECT_EQ(unknown.body, R"({"status":404,"message":"NOT_FOUND","data":""})");
  EXPECT_EQ(allowed_origin(unknown), PORTAL);
}

TEST_F(CtHub, lists_a_certificate_that_was_renewed_while_its_token_is_in) {
  ask("GET", GET_CERT);
  backend->plug_in(make_identity({.serial_hex = "54A1"}));
  EXPECT_THAT(ask("GET", GET_CERT).body, HasSubstr(R"("serinumber":"54A1")"));
}

TEST_F(CtHub, a_request_without_an_origin_is_the_portal) {
  EXPECT_THAT(
      reply_to(listener.port(),
               "OPTIONS /api/hubclient/SignXml HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\n\r\n"),
      StartsWith("HTTP/1.1 200 OK\r\n"
                 "access-control-allow-origin: https://dichvucong.gdt.gov.vn\r\n"
                 "access-control-allow-methods: GET, POST, OPTIONS\r\n"
                 "access-control-allow-headers: content-type, x-xsrf-token\r\n"
                 "content-type: application/json\r\n"));
}

// As Chromium and Firefox send a link, an image, and a website whose address the person typed and that sends
// them on to us. A page that another one proposes to fetch ahead looks like that too. The last one fetches
// the certificate that, as a website's own says, has issued it.
TEST_F(CtHub, takes_no_website_for_the_portal_because_it_sends_no_origin) {
  for (const HttpHeaders& headers : {HttpHeaders{{"Sec-Fetch-Site", "cross-site"}},
                                     {{"Sec-Fetch-Site", "same-origin"}},
                                     {{"Sec-Fetch-Site", "none"}, {"Sec-Fetch-Mode", "navigate"}},
                                     {{"Sec-Fetch-Site", "none"}, {"Sec-Fetch-Mode", "no-cors"}}})
    for (const char* path : {GET_CERT, SIGN_XML}) {
      const auto response = listener.request("GET", path, headers);
      EXPECT_EQ(verdict(response), "500 website Origin is invalid") << path;
      EXPECT_EQ(allowed_origin(response), "(none)");
    }
  EXPECT_THAT(user->dialogs(), IsEmpty());
  EXPECT_THAT(user->errors(), IsEmpty());

  for (const HttpHeaders& headers : {HttpHeaders{{"Sec-Fetch-Mode", "cors"}},  // from a program in Node
                                     {{"Origin", PORTAL}, {"Sec-Fetch-Site", "cross-site"}}})
    EXPECT_EQ(verdict(listener.request("GET", GET_CERT, headers)), "200 SUCCESS");
}

TEST_F(CtHub, refuses_every_other_origin_without_troubling_the_person) {
  const char* stranger = "500 VUVazovodAvi endpoint accepts only dichvucong.gdt.gov.vn";
  for (const auto& [origin, expected] : {std::pair{"http://dichvucong.gdt.gov.vn", stranger},
                                         {"https://thuedientu.gdt.gov.vn", stranger},
                                         {"ftp://a.vn", "500 website Origin must use HTTP or HTTPS"},
                                         {"null", "500 website Origin is invalid"},
                                         {"https://thuế.example", "500 website Origin is invalid"}})
    for (const char* path : {GET_CERT, SIGN_XML})
      for (const char* method : {"GET", "POST", "OPTIONS"}) {
        const auto response = listener.request(method, path, {{"Origin", origin}}, order_for("<R><N/></R>"));
        EXPECT_EQ(verdict(response), expected) << origin << ' ' << method << ' ' << path;
        EXPECT_EQ(allowed_origin(response), "(none)");
      }
  EXPECT_THAT(user->dialogs(), IsEmpty());
  EXPECT_THAT(user->errors(), IsEmpty());
}

TEST_F(CtHub, only_a_body_to_be_signed_can_be_too_large) {
  std::string body(16 << 20, 'x');
  EXPECT_THAT(verdict(ask("POST", SIGN_XML, body)), StartsWith("500 request JSON is invalid: "));
  body += 'x';
  EXPECT_EQ(verdict(ask("POST", SIGN_XML, body)), "HTTP 413");
  EXPECT_EQ(verdict(ask("POST", GET_CERT, body)), "200 SUCCESS");
}

TEST_F(CtHub, a_page_that_leaves_takes_its_dialog_along) {
  user->follow([](const auto&) { return std::nullopt; });
  const auto ask_and_leave = [&](std::string_view path, const std::string& body) {
    RawClient page(listener.port());
    page.send(fmt::format("POST {} HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n{}", path,
                          body.size(), body));
    ASSERT_TRUE(wait_until([&] { return user->open_dialogs() == 1; }));
    page.stop_sending().read();
    EXPECT_TRUE(wait_until([&] { return user->open_dialogs() == 0; }));
  };
  ask_and_leave(GET_CERT, "");
  ASSERT_TRUE(service->store->record_website_pairing(PORTAL));
  ask_and_leave(SIGN_XML, order_for("<R><N/></R>"));
  EXPECT_TRUE(wait_until([&] { return last_request().error_code == "request_cancelled"; }));
  EXPECT_THAT(user->errors(), IsEmpty());
}

TEST_F(CtHub, describes_a_certificate_in_the_portals_words) {
  backend->unplug(token.token_id);
  const Certificate certificate = make_identity({.serial_hex = "F1020304"}).certificate;
  backend->plug_in({certificate});
  const auto in_vietnam = [](auto time) { return format_utc(*time + 7h, "%F %T"); };

  const auto response = ask("GET", GET_CERT);
  std::string pem = text_at(parse_json(response.body)->find("data")->array()->at(0), {"pemCert"});
  EXPECT_EQ(response.body,
            fmt::format(R"({{"status":200,"message":"SUCCESS","data":[{{"serinumber":"00F1020304",)"
                        R"("subjectDN":"{}","issuedDN":"{}","pemCert":{},"valid":false,)"
                        R"("validFrom":"{}","validTo":"{}","error":null}}]}})",
                        certificate.subject(), certificate.issuer(), write_json(pem),
                        in_vietnam(certificate.not_before()), in_vietnam(certificate.not_after())));
  EXPECT_THAT(pem, MatchesRegex("-----BEGIN CERTIFICATE-----\r\n([^\r\n]{64}\r\n)+[^\r\n]{4,64}\r\n"
                                "-----END CERTIFICATE-----"));
  std::erase_if(pem, [](char c) { return c == '\r' || c == '\n'; });
  EXPECT_TRUE(pem.contains("-" + base64(certificate.der()) + "-"));
}

TEST_F(CtHub, lists_the_shared_tokens_that_may_sign_for_the_portal) {
  const auto share = [&](const char* serial, const char* origin) -> TokenCertificateEntry& {
    TokenCertificateEntry entry = SoftwareBackend(PIN).plug_in(make_identity({.serial_hex = serial}), serial);
    entry.remote = true;
    entry.active_until = rfc3339(system_time() + 1h, 0);
    const std::lock_guard lock(service->remote_tokens->mutex);
    return (service->remote_tokens->entries[entry.token_id] = {.token = entry, .origins = {origin}}).token;
  };
  const auto serials = [&] {
    const Json reply = parse_json(ask("GET", GET_CERT).body).value();
    std::vector<std::string> listed;
    for (const Json& record : *reply.find("data")->array()) listed.push_back(text_at(record, {"serinumber"}));
    return listed;
  };
  EXPECT_THAT(serials(), ElementsAre(token.certificate_serial));
  share("11", PORTAL);
  share("22", "https://other.example");
  share("33", PORTAL).certificate_der.clear();
  EXPECT_THAT(serials(), ElementsAre(token.certificate_serial, "11"));
  EXPECT_EQ(user->dialogs().size(), 1u);

  share("44", PORTAL).certificate_der.pop_back();
  EXPECT_EQ(verdict(ask("GET", GET_CERT)), "500 certificate is not valid X.509");
}

TEST_F(CtHub, page_and_person_hear_why_there_is_no_list) {
  backend->unplug(token.token_id);
  user->follow([](const auto&) { return refusal(); });
  EXPECT_EQ(verdict(ask("GET", GET_CERT)), "500 local operator rejected this website");
  user->follow([](const auto&) { return approval(); });
  const auto response = ask("GET", GET_CERT);
  EXPECT_EQ(verdict(response), "301 no USB token certificate is available");
  EXPECT_EQ(allowed_origin(response), PORTAL);
  EXPECT_THAT(user->errors(), ElementsAre(NOTICE + "local operator rejected this website",
                                          NOTICE + "no USB token certificate is available"));
}

}  // namespace
}  // namespace vezuz_izev::testing
