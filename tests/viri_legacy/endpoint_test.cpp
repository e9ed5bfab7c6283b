#include <fmt/format.h>
#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "integrations/viri_legacy/viri_legacy.hpp"
#include "tests/support/card_setup.hpp"
#include "tests/support/page.hpp"
#include "tests/support/software_holder.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::HasSubstr;
using ::testing::StartsWith;

constexpr char PORTAL[] = "https://app.viri.example";
constexpr char SERIAL[] = "5404FFEE0102030405060708";

Sha256 digest_of(std::size_t number) {
  return sha256(as_bytes(fmt::format("hóa đơn {}", number)));
}

std::string sign_hash(std::size_t count, std::string_view serial = SERIAL) {
  JsonArray hashes;
  for (std::size_t number = 0; number < count; ++number) hashes.emplace_back(base64(digest_of(number)));
  return write_json(JsonObject{
      {"action", "SignHash"}, {"CurrentSerialNumber", serial}, {"HashToSigns", hashes}, {"DocumentType", 1}});
}

// How many of the reply's signatures are the certificate's, each over the digest at its place.
std::size_t good_signatures(std::string_view reply, const Certificate& certificate) {
  const auto data = parse_json(text_at(parse_json(reply).value(), {"data"}));
  if (!data) throw std::runtime_error(std::string(reply));
  std::size_t good = 0, number = 0;
  for (const Json& signature : *data->array())
    good += certificate.verifies(DigestKind::sha256, digest_of(number++),
                                 decode_base64(*signature.text()).value());
  return good;
}

std::string refusal_in(std::string_view reply) {
  const Json value = parse_json(reply).value();
  return text_at(value, {"code"}) + ": " + text_at(value, {"message"});
}

struct Viri : ::testing::Test, SigningSetup {
  Page open() { return listener.open("/plugin", {{"Origin", PORTAL}}); }
  std::vector<SigningRequestRecord> rows() { return service->store->list_recent_requests(9).value(); }

  Runtime runtime;
  Listener listener{runtime, viri_legacy_rules(service)};
};

TEST_F(Viri, admits_only_its_own_websites_on_this_machine) {
  const std::string strange =
      "legacy VIRI endpoint accepts only *.viri.example or *.dazodadar.example origins";
  const std::string absent = "VIRI browser WebSocket requests must include an Origin header";
  const auto refused = [](const std::string& message) {
    return R"(403 {"code":"OriginNotAllowed","message":")" + message + R"(","status":false})";
  };
  for (const auto& [origin, answer] : std::initializer_list<std::pair<std::string, std::string>>{
           {"https://A.b.VIRI.example", "101"},
           {"https://hoadon.dazodadar.example", "101"},
           {"https://viri.example", refused(strange)},
           {"http://app.viri.example", refused(strange)},
           {"https://app.viri.example:443", refused(strange)},
           {"https://app.viri.example.evil.vn", refused(strange)},
           {"https://app.viri.example@evil.vn", refused("website Origin is not allowed")},
           {"null", refused("website Origin is invalid")},
           {"https://cổng.viri.example", refused(absent)}})
    EXPECT_EQ(listener.handshake("/plugin", {{"Origin", origin}, {"Origin", PORTAL}}), answer) << origin;
  EXPECT_EQ(listener.handshake("/plugin"), refused(absent));

  EXPECT_EQ(
      listener.handshake("/other", {{"Host", "localhost:1"}}),
      R"(421 {"error":{"code":"invalid_host","message":"loopback API requires Host localhost or 127.0.0.1"}})");
  EXPECT_EQ(listener.handshake("/other"), R"(404 {"error":{"code":"not_found","message":"not found"}})");
  EXPECT_EQ(listener.request("POST", "/plugin").status, 405);
}

TEST_F(Viri, tells_its_version_and_echoes_callbacks) {
  Page page = open();
  EXPECT_EQ(page.ask(R"({"jsObject":null,"action":"GetVersionNumber","jsCallBackFn":"ký"})"),
            R"({"status":true,"data":"11.2.6.0","jsCallBackFn":"ký","jsObject":null})");
  EXPECT_EQ(page.ask(R"({"action":1,"action":"GetRawVersion","jsObject":[{"b":1.0,"a":-2}]})"),
            R"({"status":true,"data":"11.2.6.0","jsObject":[{"a":-2,"b":1.0}]})");
  EXPECT_EQ(page.ask(R"({"action":"getversionnumber","jsCallBackFn":7})"),
            R"({"status":false,"code":"InvalidRequest","message":"unsupported action: getversionnumber",)"
            R"("jsCallBackFn":7})");

  std::string longest = R"({"action":"GetRawVersion"})";
  longest.resize(16384, ' ');
  EXPECT_EQ(page.ask(longest), R"({"status":true,"data":"11.2.6.0"})");
  EXPECT_THAT(page.ask(longest + ' '), ::testing::AnyOf("peer_closed", "connection_ended"));
}

TEST_F(Viri, refuses_what_it_cannot_use_before_anybody_is_asked) {
  // A later member replaces the one of its name.
  const auto with = [](std::string_view member) {
    std::string request = sign_hash(1);
    return request.insert(request.size() - 1, fmt::format(",{}", member));
  };
  Page page = open();
  for (const auto& [request, refusal] : std::initializer_list<std::pair<std::string, std::string>>{
           {"{", "InvalidRequest: request is not valid JSON: "},
           {"[]", "InvalidRequest: request must be a JSON object"},
           {"{}", "InvalidRequest: missing required field action"},
           {R"({"action":1})", "InvalidRequest: invalid field action: must be a string"},
           {R"({"action":"SignHash"})", "InvalidRequest: missing required field CurrentSerialNumber"},
           {sign_hash(1, "\u00A0 "), "InvalidRequest: CurrentSerialNumber must not be empty"},
           {with(R"("HashToSigns":null)"),
            "InvalidRequest: invalid field HashToSigns: must be an array of strings"},
           {with(R"("HashToSigns":["",1])"),
            "InvalidRequest: invalid field HashToSigns: must contain only strings"},
           {sign_hash(0), "InvalidRequest: invalid field HashToSigns: must contain between 1 and 256 hashes"},
           {sign_hash(257),
            "InvalidRequest: invalid field HashToSigns: must contain between 1 and 256 hashes"},
           {with(R"("DocumentType":1.0)"),
            "NotSupportDocumentType: invalid field DocumentType: must be the integer 1"},
           {with(R"("DocumentType":2)"), "NotSupportDocumentType: invalid field DocumentType: only SignHash"},
           {with(R"("SignatureAlgorithmName":null)"),
            "NotSupportAlgorithm: invalid field SignatureAlgorithmName"},
           {with(R"("SignatureAlgorithmName":"sha256")"), "NotSupportAlgorithm: "},
           {with(R"("SignatureAlgorithmName":"SHA-256","HashToSigns":["AAAA"])"),
            "InvalidSignature: digest must"},
           {sign_hash(1, "xyz"), "NotExitsSerialNumber: certificate serial must be hexadecimal"},
           {sign_hash(1, "01"), "NotExitsSerialNumber: no local USB token matches the requested"}})
    EXPECT_THAT(refusal_in(page.ask(request)), StartsWith(refusal));

  backend->plug_in(make_identity({}, 1), "twin");
  EXPECT_THAT(refusal_in(page.ask(sign_hash(1))), StartsWith("NotExitsSerialNumber: more than one"));
  EXPECT_TRUE(user->dialogs().empty());
  EXPECT_TRUE(rows().empty());
}

TEST_F(Viri, tells_the_certificate_that_the_person_chooses) {
  const auto second =
      backend->plug_in(make_identity({.common_name = "Bà \"B\"", .serial_hex = "C401"}, 1), "2");
  user->follow([&](const ConfirmationRequest&) { return choice_of(second.token_id); });
  Page page = open();
  EXPECT_EQ(
      text_at(parse_json(page.ask(R"({"action":"GetCertInfo"})")).value(), {"data"}),
      R"({"CertBase64":")" + base64(second.certificate_der) +
          R"(","SerialNumber":"00C401","Subject":"C=VN, O=Thử Nghiệm, CN=Bà \"B\", UID=MST:0101234567"})");
  EXPECT_EQ(user->dialogs().back().title, "VIRI yêu cầu chọn chứng thư số");

  user->follow([](const ConfirmationRequest&) { return refusal(); });
  EXPECT_EQ(refusal_in(page.ask(R"({"action":"GetCertificateInfo"})")),
            "CancelSession: local operator rejected certificate selection");
  EXPECT_EQ(refusal_in(listener.open("/plugin", {{"Origin", "https://new.viri.example"}})
                           .ask(R"({"action":"GetCertInfo"})")),
            "Exception: local operator rejected this website");
}

TEST_F(Viri, says_why_a_batch_was_not_signed) {
  Page page = open();
  backend->tamper = [](auto& signatures) { signatures.pop_back(); };
  EXPECT_EQ(refusal_in(page.ask(sign_hash(1))),
            "InvalidSignature: USB token returned an unexpected number of signatures");
  backend->tamper = [](auto& signatures) { signatures.back().signer_fingerprint = "AB"; };
  for (const std::size_t count : {1, 2})
    EXPECT_EQ(refusal_in(page.ask(sign_hash(count))),
              "SignedError: USB token changed certificate or algorithm during batch signing");
  user->follow([](const ConfirmationRequest&) { return approval("00000000"); });
  EXPECT_THAT(refusal_in(page.ask(sign_hash(1))), StartsWith("IncorrectPIN: "));
  user->follow([](const ConfirmationRequest&) { return approval(); });
  EXPECT_EQ(refusal_in(page.ask(sign_hash(1))),
            "CancelSession: local operator rejected the VIRI signing request");
}

TEST_F(Viri, is_busy_while_the_person_thinks_and_forgets_a_page_that_leaves) {
  user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  Page page = open();
  page.send(sign_hash(2));
  ASSERT_TRUE(user->wait_for_dialogs(1));
  const std::string busy = R"({"status":false,"code":"RequestInProgress",)"
                           R"("message":"another VIRI KYSO request is waiting for local confirmation")";
  EXPECT_EQ(page.ask(R"({"action":"GetRawVersion","jsCallBackFn":"f"})"), busy + R"(,"jsCallBackFn":"f"})");
  EXPECT_EQ(page.ask(R"({"action":"Unknown","jsCallBackFn":"f"})"), busy + "}");
  page.send_binary("x");
  EXPECT_EQ(refusal_in(page.next()), "InvalidRequest: VIRI KYSO accepts JSON text frames only");

  page.leave();
  ASSERT_TRUE(wait_until([&] { return rows().at(0).error_code == "request_cancelled"; }));
  EXPECT_EQ(user->open_dialogs(), 0);
}

TEST_F(Viri, has_a_shared_token_sign_only_with_the_certificate_that_was_named) {
  const auto holder = std::make_shared<SoftwareHolder>(backend);
  service->backend = std::make_shared<SoftwareBackend>("");  // nothing is plugged in here
  RemoteTokenEntry shared{
      .token = token, .holder_token_id = token.token_id, .origins = {PORTAL}, .session = holder};
  shared.token.token_id = "remote:1";
  shared.token.remote = true;
  shared.token.quota_remaining = 3;
  service->remote_tokens->entries["remote:1"] = shared;

  Page page = open();
  EXPECT_THAT(refusal_in(page.ask(sign_hash(4))), StartsWith("NotExitsSerialNumber: no local"));
  EXPECT_EQ(good_signatures(page.ask(sign_hash(2)), *Certificate::parse(token.certificate_der)), 2);
  EXPECT_EQ(holder->asked.at(1),
            fmt::format("{} {}:1 VIRI KYSO SignHash · 2 tài liệu", PORTAL, rows().at(0).id));
  EXPECT_TRUE(user->dialogs().empty());

  backend->plug_in(make_identity({}, 1));
  EXPECT_EQ(refusal_in(page.ask(sign_hash(1))),
            "SignedError: remote token changed certificate or algorithm during batch signing");
}

TEST(ViriCard, signs_256_digests_with_one_pin_again_and_after_a_restart) {
  const auto state = std::filesystem::path(::testing::TempDir()) / new_uuid() / "client.sqlite";
  for (const std::size_t earlier_rows : {0, 2}) {
    CardSetup setup(state);
    Runtime runtime;
    Listener listener(runtime, viri_legacy_rules(setup.service));
    Page page = listener.open("/plugin", {{"Origin", PORTAL}});
    EXPECT_EQ(good_signatures(page.ask(sign_hash(256)), setup.person.certificate), 256);
    EXPECT_EQ(setup.card.tally().pins_presented, 1);
    EXPECT_EQ(good_signatures(page.ask(sign_hash(1, "0x00:54:04:ff:ee:0102030405060708")),
                              setup.person.certificate),
              1);

    const auto dialogs = setup.user->dialogs();
    ASSERT_EQ(dialogs.size(), 2);
    EXPECT_THAT(*dialogs[0].content, HasSubstr("SignHash · 256 tài liệu"));
    EXPECT_THAT(dialogs[0].grant_notes.at(0), HasSubstr("VIRI KYSO yêu cầu ký 256 mã băm"));
    EXPECT_EQ(dialogs[1].technical_details,
              "BATCH-SHA256:" + hex_upper(sha256(joined({Bytes{0, 0, 0, 0, 0, 0, 0, 1}, digest_of(0)}))));
    EXPECT_EQ(setup.service->store->list_recent_requests(9)->size(), earlier_rows + 2);
  }
  std::filesystem::remove_all(state.parent_path());
}

}  // namespace
}  // namespace vezuz_izev
