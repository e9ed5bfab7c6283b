#include "integrations/vnpt/requests.hpp"
#include "tests/support/card_setup.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/sample_pdf.hpp"
#include "tests/support/waiting.hpp"
#include "tests/vnpt/vnpt_test.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

const Sha256 DIGEST = sha256(as_bytes("tờ khai"));
const Sha1 OLD_DIGEST = sha1(as_bytes("tờ khai"));

Bytes data_of(std::string_view reply) {
  EXPECT_THAT(reply, StartsWith(R"({"code":0,"data":")"));
  return decode_base64(text_at(parse_json(reply).value(), {"data"})).value();
}

std::vector<std::string> items_of(std::string_view reply) {
  std::vector<std::string> items;
  const Json list = parse_json(reply).value();
  for (const Json& item : *list.array()) items.push_back(text_at(item, {}));
  return items;
}

std::string list_of(const std::vector<std::string>& items) {
  return write_json(items);
}

TEST_F(Vnpt, refuses_what_it_cannot_decode_before_any_dialog) {
  for (const auto& [hash, message] : std::initializer_list<std::pair<std::string, std::string>>{
           {std::string(62, 'a'), "hash must be 20-byte SHA-1 or 32-byte SHA-256"},
           {std::string(63, 'a'), "hash must be hex or Base64"},
           {base64(DIGEST).substr(0, 43), "hash must be hex or Base64"},
           {"-:", "hash must be hex or Base64"}})
    EXPECT_EQ(call(page, 9, {hash}), failed(1, message)) << hash;
  for (const char* pdf : {"JVBE\nRi0=", "JVBERi0"})
    EXPECT_EQ(call(page, 2, {pdf}), failed(1, "PDF input is not valid Base64"));
  EXPECT_EQ(call(page, 12, {"JVBERi0=", " "}), failed(6, "PDF signature options are required"));
  EXPECT_TRUE(user->dialogs().empty());
}

TEST_F(Vnpt, goes_on_with_a_batch_whatever_becomes_of_an_item) {
  call(page, 34);
  user->follow([asked = std::make_shared<int>()](const ConfirmationRequest&) {
    return ++*asked == 1 ? refusal() : approval(PIN);
  });
  const std::string hash = base64(DIGEST);
  const auto items = items_of(call(page, 8, {list_of({hash, " ", "!", hash}), " HASH "}));
  EXPECT_THAT(items, ElementsAre(failed(5, "local operator rejected the signing request"),
                                 failed(1, "hash data is empty"), failed(1, "hash must be hex or Base64"),
                                 StartsWith(R"({"code":0,)")));
  EXPECT_THAT(service->store->list_recent_requests(1)->at(0).client_request_id,
              StartsWith("vnpt:batch:hash:3:"));

  EXPECT_THAT(items_of(call(page, 8, {R"([""])", "XML"})),
              ElementsAre(failed(5, "unsupported VNPT batch type: xml")));
  EXPECT_LT(call(page, 8, {R"(["",""])", std::string(1 << 20, 'x')}).size(), 1000);
  EXPECT_EQ(call(page, 10, {"[]"}), "[]");
}

TEST(VnptRequest, keeps_the_type_of_a_batch_only_once) {
  const std::string type(1000, 'x');
  const auto request = vnpt::parse_vnpt_request(command(8, {R"(["","","",""])", type}));
  std::size_t kept = 0;
  for (const auto& item : std::get<vnpt::ListSignature>(request.value().command).items)
    kept += item.type.size();
  EXPECT_LE(kept, type.size());
}

TEST_F(Vnpt, a_wrong_pin_costs_a_list_one_try) {
  call(page, 34);
  user->follow([](const ConfirmationRequest&) { return approval("00000000"); });
  const std::string hash = base64(DIGEST);
  EXPECT_THAT(items_of(call(page, 8, {list_of({hash, hash, hash}), "hash"})), Each(failed(3, "wrong PIN")));
  EXPECT_EQ(user->dialogs().size(), 2);  // the pairing is the other one

  const JsonObject item{{"data", hash}, {"type", "hash"}};
  EXPECT_THAT(items_of(call(page, 10, {write_json(JsonArray{item, item})})),
              Each(StartsWith(R"({"code":3,"data":"","error":"wrong PIN",)")));
  EXPECT_EQ(user->dialogs().size(), 3);
}

TEST_F(Vnpt, says_of_each_advanced_item_what_it_was) {
  const JsonArray list{JsonObject{{"data", hex_upper(OLD_DIGEST)}, {"type", " Hash "}, {"other", 1}},
                       JsonArray{"!", "pdf", nullptr}, JsonArray{"", "Cms", JsonObject()}};
  const auto items = items_of(call(page, 10, {write_json(list), "", "", " TRUE "}));
  const std::string serial = R"(","serial":")" + token.certificate_serial + R"(","type":")";
  EXPECT_THAT(items, ElementsAre(::testing::EndsWith(R"(=","error":")" + serial + R"(hash"})"),
                                 R"({"code":1,"data":"","error":"PDF input is not valid Base64)" + serial +
                                     R"(pdf"})",
                                 R"({"code":5,"data":"","error":"unsupported VNPT advanced type: cms)" +
                                     serial + R"(cms"})"));
  EXPECT_TRUE(Certificate::parse(token.certificate_der)
                  ->verifies(DigestKind::sha1, OLD_DIGEST, data_of(items.at(0))));
  EXPECT_THAT(*user->dialogs().back().content,
              HasSubstr("ky hash (SHA-1 legacy fallback; PKCS#11 requested)"));
}

TEST_F(Vnpt, takes_a_signature_only_from_the_chosen_certificate) {
  const auto second = backend->plug_in(make_identity({.serial_hex = "0102"}, 1), "2");
  const auto items = items_of(call(page, 8, {list_of({base64(DIGEST)}), "hash", "102"}));
  EXPECT_TRUE(
      Certificate::parse(second.certificate_der)->verifies(DigestKind::sha256, DIGEST, data_of(items.at(0))));

  backend->tamper = [](auto& signatures) { signatures[0].signer_serial = "07"; };
  EXPECT_EQ(call(page, 9, {base64(DIGEST)}), failed(5, "signature came from a different certificate"));
}

TEST_F(Vnpt, ends_a_batch_when_the_page_leaves) {
  call(page, 34);
  const long holders_of_service = service.use_count();  // the page's session is one
  user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  page.send(command(8, {list_of(std::vector(5, base64(DIGEST))), "hash"}));
  ASSERT_TRUE(user->wait_for_dialogs(2));
  page.leave();
  ASSERT_TRUE(wait_until([&] { return service.use_count() < holders_of_service; }));
  EXPECT_EQ(user->dialogs().size(), 2);
  EXPECT_EQ(user->open_dialogs(), 0);
  const auto rows = service->store->list_recent_requests(9).value();
  ASSERT_EQ(rows.size(), 1);
  EXPECT_EQ(rows[0].error_code, "request_cancelled");
}

TEST(VnptCard, signs_other_digests_and_documents_again_and_after_a_restart) {
  const auto state = std::filesystem::path(::testing::TempDir()) / new_uuid() / "client.sqlite";
  int pages = 0;
  for (const char* run : {"first", "second"}) {
    SCOPED_TRACE(run);
    CardSetup setup(state);
    const Certificate& certificate = setup.person.certificate;
    Runtime runtime;
    Listener listener(runtime, vnpt_rules(setup.service), Transport::tls);
    Page page = listener.open("/plugin", {{"Origin", PORTAL}});
    for (const int pdf_function : {2, 2, 12}) {
      const Bytes pdf = sample_pdf({.pages = ++pages});
      EXPECT_TRUE(certificate.verifies(DigestKind::sha256, sha256(pdf),
                                       data_of(call(page, 9, {base64(sha256(pdf))}))));
      const std::string grouped = hex_lower(sha1(pdf)).insert(4, "-").insert(2, ": ");
      EXPECT_TRUE(certificate.verifies(DigestKind::sha1, sha1(pdf), data_of(call(page, 9, {grouped}))));
      EXPECT_TRUE(pdf_verifiers_accept(data_of(call(page, pdf_function, {base64(pdf) + "\n", "{}"}))));
    }
    const auto items = items_of(call(page, 8, {list_of({base64(sample_pdf({.pages = ++pages}))}), "pdf"}));
    EXPECT_TRUE(pdf_verifiers_accept(data_of(items.at(0))));
  }
  std::filesystem::remove_all(state.parent_path());
}

}  // namespace
}  // namespace vezuz_izev
