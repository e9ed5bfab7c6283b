#include <arpa/inet.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/mount.h>

#include <algorithm>

#include "api/api.hpp"
#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "net/client.hpp"
#include "tests/support/authority.hpp"
#include "tests/support/home.hpp"
#include "tests/support/signing_setup.hpp"
#include "tests/support/stand_in.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::testing {
namespace {

using namespace std::chrono_literals;
using ::testing::EndsWith;
using ::testing::HasSubstr;

const HttpHeaders AS_JSON = {{"Content-Type", "application/json"}};

constexpr char PAIRED[] = "https://paired.vn";

class VerifyRoute : public HomeTest {
 protected:
  void SetUp() override {
    if (!StandIn::is_possible()) GTEST_SKIP() << "no private network here";
    start(root.pem());
  }

  void start(const std::string& roots, MainApiLimits limits = {}) {
    write(home / "roots.pem", roots);
    server.reset();
    runtime.emplace();
    ListenerRules rules =
        main_api_rules(setup.service, limits, load_trust_store({.bundle = home / "roots.pem"}));
    rules.is_known = [](const auto& request) { return request.headers.first("origin") == PAIRED; };
    server.emplace(runtime->executor(), BoundSocket::open("127.0.0.1", 0).value(), std::move(rules));
  }

  std::string url(std::string_view path) const {
    return fmt::format("http://127.0.0.1:{}{}", server->port(), path);
  }

  OutgoingRequest request(std::string body, HttpHeaders headers = AS_JSON) const {
    return {"POST", url("/v1/certificates/verify"), std::move(headers), std::move(body)};
  }

  IncomingResponse ask(std::string body, HttpHeaders headers = AS_JSON) const {
    return fetch_now(request(std::move(body), std::move(headers))).value();
  }

  // "400 invalid_json: ..."
  static std::string refusal(const IncomingResponse& response) {
    const Json reply = parse_json(response.body).value();
    const Json* const error = reply.find("error");
    if (!error) return std::to_string(response.status);
    return fmt::format("{} {}: {}", response.status, *error->find("code")->text(),
                       *error->find("message")->text());
  }

  static std::string about(const Issued& certificate) { return write_json(JsonArray{certificate.base64()}); }

  const Issued root = Issued::root(authority("Root"));
  SigningSetup setup;
  std::optional<Runtime> runtime;
  std::optional<HttpServer> server;
};

TEST_F(VerifyRoute, tells_a_page_all_about_a_certificate) {
  const Issued ca = root.issue(authority("CA"));
  const Issued person = ca.issue({.name = "Công ty A, B", .serial_hex = "A10F"});
  auto sent =
      request(write_json(JsonObject{{"certificate", " " + person.base64().insert(64, "\r\n")},
                                    {"intermediates", JsonArray{ca.base64()}},
                                    {"online", false},
                                    {"checkAt", "2030-01-01T07:00:00.5+07:00"}}),
              {{"Content-Type", "Application/LD+JSON; charset=utf-8"}, {"Origin", "https://Portal.vn:443"}});
  sent.url = url("/api/v1/certificates/verify");
  const auto response = fetch_now(sent).value();

  EXPECT_EQ(response.headers.first("access-control-allow-origin"), "https://portal.vn");
  EXPECT_EQ(
      response.body,
      R"({"certificate":{"issuer":"C=VN, CN=CA","notAfter":"9999-12-31T23:59:59Z",)"
      R"("notBefore":"2020-01-01T00:00:00Z","serialNumber":"00:a1:0f","sha256Fingerprint":")" +
          fmt::format("{:02X}", fmt::join(sha256(person.der), ":")) +
          R"(","subject":"C=VN, CN=Công ty A, B","supportsDigitalSignature":true},)"
          R"("chain":{"certificates":["CN=Công ty A\\, B,C=VN","CN=CA,C=VN"],"depth":1,"status":"valid",)"
          R"("trustAnchorSubject":"CN=Root,C=VN","trusted":true},"checkedAt":"2030-01-01T00:00:00.500Z",)"
          R"("decision":"indeterminate","revocation":{"detail":"online revocation checking was disabled by )"
          R"(the request","status":"not_checked"},"valid":false,"warnings":["checkAt applies to certificate )"
          R"(path validity; OCSP/CRL freshness uses the current server time"]})");
}

TEST_F(VerifyRoute, leaves_out_what_is_absent_and_repeats_the_warnings_of_the_trust_store) {
  const auto response = ask(about(Issued::root({"Stranger"})));
  EXPECT_FALSE(response.headers.first("access-control-allow-origin"));
  EXPECT_THAT(response.body, HasSubstr(R"(no path to a trusted anchor","trusted":false},)"));
  EXPECT_THAT(response.body, EndsWith(R"(path is not trusted","status":"not_checked"},"valid":false})"));

  start("");
  EXPECT_THAT(ask(about(root)).body,
              EndsWith(R"("warnings":["the system trust store contained no usable X.509 roots"]})"));
}

TEST_F(VerifyRoute, repeats_the_time_that_it_was_given_in_utc) {
  for (const auto& [given, repeated] : {std::pair{"2030-01-01T00:00:00.000Z", "2030-01-01T00:00:00Z"},
                                        {"2030-01-01T00:00:00.00001Z", "2030-01-01T00:00:00.000010Z"},
                                        {"2030-01-01T00:00:00.1234567891Z", "2030-01-01T00:00:00.123456789Z"},
                                        {"2017-01-01T06:59:60+07:00", "2016-12-31T23:59:60Z"},
                                        {"0000-01-01T00:00:00+00:01", "-0001-12-31T23:59:00Z"},
                                        {"9999-12-31T23:59:59-00:01", "+10000-01-01T00:00:59Z"}})
    EXPECT_THAT(ask(write_json(JsonArray{root.base64(), JsonArray{}, false, given})).body,
                HasSubstr(fmt::format(R"("checkedAt":"{}")", repeated)));
}

TEST_F(VerifyRoute, says_what_is_wrong_with_a_request) {
  const std::string unfit = "400 invalid_json: Failed to deserialize the JSON body into the target type: ";
  const std::string invalid = "400 invalid_certificate_request: ";
  const std::string not_base64 = invalid + "certificate is required and must be RFC 4648 Base64-encoded DER";
  const auto with = [&](JsonArray intermediates) {
    return write_json(JsonArray{root.base64(), std::move(intermediates)});
  };
  const auto of_size = [](std::size_t size) { return write_json(JsonArray{base64(Bytes(size))}); };
  const std::pair<std::string, std::string> cases[] = {
      {std::string(20 << 20, ' '),
       "400 invalid_json: Failed to buffer the request body: length limit exceeded"},
      {"",
       "400 invalid_json: Failed to parse the request body as JSON: EOF while parsing a value at line 1 "
       "column 0"},
      {"{}", unfit + "missing field `certificate` at line 1 column 2"},
      {R"({"a":1})", unfit + "unknown field `a`, expected one of `certificate`, `intermediates`, `online`, "
                             "`checkAt` at line 1 column 4"},
      {R"({"online":null})", unfit + "online: invalid type: null, expected a boolean at line 1 column 14"},
      {R"({"checkAt":"2030-01-01"})", unfit + "checkAt: premature end of input at line 1 column 23"},
      {R"({"checkAt":"2030-02-30T00:00:00Z"})", unfit + "checkAt: input is out of range at line 1 column 33"},
      {R"({"certificate":" ","checkAt":null})", not_base64},
      {R"(["MAA"])", not_base64},
      {of_size((1 << 20) + 1), not_base64},
      {of_size(1 << 20), invalid + "certificate is not a valid DER X.509 certificate"},
      {write_json(JsonArray{"?", JsonArray(9, "?")}),
       invalid + "at most 8 intermediate certificates are allowed"},
      {with({root.base64(), "MAA="}), invalid + "intermediate certificate 1 is not valid Base64 DER X.509"},
      {with(JsonArray(8, root.base64())), "200"},
  };
  for (const auto& [body, expected] : cases) {
    const auto response = ask(body, {{"Content-Type", "application/json"}, {"Origin", "https://portal.vn"}});
    EXPECT_EQ(refusal(response), expected);
    EXPECT_EQ(response.headers.first("access-control-allow-origin"), "https://portal.vn") << expected;
  }
  EXPECT_EQ(refusal(ask(about(root), {{"Content-Type", "text/plain"}})),
            "400 invalid_json: Expected request with `Content-Type: application/json`");
  EXPECT_EQ(refusal(ask("?", {{"Origin", "null"}})), "403 invalid_origin: Origin must be an http(s) origin");
}

Task<HttpResponse> never_answer(HttpRequest) {
  co_await sleep_for(1h);
  co_return HttpResponse();
}

TEST_F(VerifyRoute, has_four_places_and_frees_those_of_callers_who_have_gone) {
  const StandIn slow("ca.example", {{"/", Method::get, never_answer}});
  // Three of them keep a verification waiting for 24 seconds.
  const std::string list = "URI:http://ca.example/";
  const Issued person = root.issue({"Person", {fmt::format("crlDistributionPoints={0},{0},{0}", list)}});
  {
    Runtime pages;
    for (int i = 0; i < 4; ++i)
      pages.spawn(
          [](OutgoingRequest sent) -> Task<> { co_await fetch(std::move(sent)); }(request(about(person))));
    ASSERT_TRUE(wait_until([&] { return slow.requests().size() >= 4; }));
    EXPECT_EQ(refusal(ask(R"(["?"])")), "429 verifier_busy: certificate verifier is busy; retry later");
    HttpHeaders paired = AS_JSON;
    paired.add("Origin", PAIRED);
    EXPECT_EQ(ask(R"(["?"])", paired).status, 400u) << "strangers do not take its places";
    EXPECT_EQ(ask("?").status, 400u);
  }
  EXPECT_TRUE(wait_until([&] { return ask(about(root)).status == 200; }));
}

// A name server that takes questions and answers none, for as long as it lives.
class SilentNameServer {
 public:
  explicit SilentNameServer(const std::filesystem::path& settings) {
    const sockaddr_in address{AF_INET, htons(53), {htonl(INADDR_LOOPBACK)}};
    EXPECT_EQ(::bind(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    std::ofstream(settings) << "nameserver 127.0.0.1\noptions timeout:4 attempts:1\n";
    EXPECT_EQ(::mount(settings.c_str(), "/etc/resolv.conf", nullptr, MS_BIND, nullptr), 0);
  }
  ~SilentNameServer() { ::umount2("/etc/resolv.conf", MNT_DETACH); }

 private:
  Descriptor socket_{::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
};

TEST_F(VerifyRoute, keeps_its_time_limit_and_serves_others_while_name_look_ups_hang) {
  const SilentNameServer name_server(home / "resolv.conf");
  start(root.pem(), {.verification = 50ms});
  const std::string body =
      about(root.issue({"Person", {"crlDistributionPoints=URI:http://silent.example/"}}));
  for (int i = 0; i < 20; ++i)
    EXPECT_EQ(refusal(ask(body)),
              "504 verification_timeout: certificate verification did not complete within 25 seconds");
  EXPECT_TRUE(wait_until([&] { return ask(about(root)).status == 200; }));
}

// Eight namesakes of the root, with its key, make every one of the 69,000 candidates reach a signature.
TEST_F(VerifyRoute, leaves_the_port_free_for_others_during_hostile_searches) {
  Profile namesake = authority("Root");
  namesake.key = root.key;
  const Issued forger = Issued::root(authority("Root"));
  JsonArray intermediates;
  for (int i = 0; i < 8; ++i) intermediates.emplace_back(forger.issue(namesake).base64());
  const std::string body = write_json(JsonArray{forger.issue({"Person"}).base64(), intermediates, false});

  // Known pages search side by side. The port has two threads: if it searched itself, it could never say that
  // four are at it.
  HttpHeaders paired = AS_JSON;
  paired.add("Origin", PAIRED);
  {
    std::atomic<bool> is_over = false;
    std::vector<std::jthread> pages;
    for (int i = 0; i < 4; ++i)
      pages.emplace_back([&] {
        while (!is_over) ask(body, paired);
      });
    EXPECT_TRUE(wait_until([&] { return ask(R"(["?"])", paired).status == 429; }));
    is_over = true;
  }
  EXPECT_THAT(ask(body).body, HasSubstr("signature invalid at chain index 7"));
}

}  // namespace
}  // namespace vezuz_izev::testing
