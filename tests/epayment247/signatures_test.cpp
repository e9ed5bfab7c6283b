#include "tests/epayment247/epayment_test.hpp"
#include "tests/support/card_setup.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

TEST_F(Epayment, wraps_data_with_the_time_of_signing) {
  service->clock = [] { return *parse_rfc3339("2050-01-02T03:04:05.9Z"); };
  backend->plug_in(make_identity({.valid_until = std::chrono::hours(24 * 365 * 99)}));
  const auto entries =
      sign(page, 2, {item("txt", "100 ₫", 7), item("txt", "", 8)}, {{"transacionid", "GD 1"}});
  EXPECT_THAT(entries.at(0), EndsWith(R"(","error":"","index":7,"transactionid":"GD 1","type":"txt"})"));
  EXPECT_THAT(data_of(entries.at(0)), HasSubstr("\x18\x0F"
                                                "20500102030405Z"));
  EXPECT_TRUE(openssl_accepts_cms(as_bytes(data_of(entries.at(1))), {}, CmsContent::encapsulated));
  EXPECT_THAT(*user->dialogs().back().content, HasSubstr("EPayment247 ký CMS · mục 8"));
  EXPECT_TRUE(service->store->find_request_by_client_id(PORTAL, "epayment247:cms:GD 1:7").value());
}

TEST_F(Epayment, binds_a_transaction_to_what_it_first_signed) {
  const JsonObject transaction{{"transacionid", "GD 1"}};
  data_of(sign(page, 4, {item("xml", "<a>1</a>")}, transaction).at(0));
  EXPECT_THAT(sign(page, 4, {item("xml", "<a>2</a>")}, transaction),
              ElementsAre(failed(6, "clientRequestId is already bound to a different digest", "xml")));
}

// What becomes of each item of a payment that is tried under one transaction, a second later each time.
struct EpaymentTries : Epayment {
  EpaymentTries() {
    page.ask(command(1));
    service->clock = [now = std::make_shared<UtcTime>(system_time())] {
      return *now += std::chrono::seconds(1);
    };
  }

  std::vector<std::string> outcomes(Page& page) {
    std::vector<std::string> outcomes;
    for (const std::string& entry : sign(page, 2, PAYMENT, {{"transacionid", "GD 1"}}))
      outcomes.push_back(text_at(parse_json(entry).value(), {"error"}));
    return outcomes;
  }

  const JsonArray PAYMENT{item("txt", "a", 0), item("txt", "b", 1)};
  const std::string BOUND = "clientRequestId is already bound to a different digest";
};

TEST_F(EpaymentTries, bind_their_transaction_once_all_of_it_is_signed) {
  user->follow([](auto&) { return refusal(); });
  EXPECT_THAT(outcomes(page), Each(HasSubstr("rejected")));
  user->follow([](auto&) { return approval("0000"); });
  EXPECT_THAT(outcomes(page), Each(HasSubstr("PIN")));
  user->follow([](auto& asked) { return approval(asked.content->contains("mục 0") ? PIN : "0000"); });
  EXPECT_THAT(outcomes(page), ElementsAre("", HasSubstr("PIN")));
  user->follow([](auto&) { return approval(PIN); });
  EXPECT_THAT(outcomes(page), ElementsAre("", ""));
  EXPECT_THAT(outcomes(page), ElementsAre(BOUND, BOUND));
}

TEST_F(EpaymentTries, that_failed_on_different_items_make_no_payment) {
  const auto refuse_only = [](std::string_view refused) {
    return [refused](auto& asked) { return asked.content->contains(refused) ? refusal() : approval(PIN); };
  };
  user->follow(refuse_only("mục 1"));
  EXPECT_THAT(outcomes(page), ElementsAre("", HasSubstr("rejected")));
  user->follow(refuse_only("mục 0"));
  EXPECT_THAT(outcomes(page), ElementsAre(HasSubstr("rejected"), ""));
  user->follow([](auto&) { return approval(PIN); });
  EXPECT_THAT(outcomes(page), ElementsAre("", ""));
  EXPECT_THAT(outcomes(page), ElementsAre(BOUND, BOUND));
}

TEST_F(EpaymentTries, wait_for_the_one_that_is_open_to_end) {
  user->follow([](auto&) { return std::nullopt; });
  page.send(command(2, PAYMENT, {{"transacionid", "GD 1"}}));
  ASSERT_TRUE(user->wait_for_dialogs(2));
  user->follow([](auto&) { return approval(PIN); });
  Page reloaded = listener.open("/cmcplugin", {{"Origin", PORTAL}});
  EXPECT_THAT(outcomes(reloaded), Each(BOUND));
  page.leave();
  ASSERT_TRUE(
      wait_until([&] { return service->store->list_recent_requests(9)->back().resolved_at.has_value(); }));
  EXPECT_THAT(outcomes(reloaded), ElementsAre("", ""));
}

TEST_F(Epayment, goes_on_with_a_list_whatever_becomes_of_an_item) {
  page.ask(command(1));
  user->follow([asked = std::make_shared<int>()](const ConfirmationRequest&) {
    return ++*asked == 1 ? refusal() : approval(PIN);
  });
  const JsonObject unreadable{{"index", 1}, {"type", "txt"}, {"input", "YQ"}};
  EXPECT_THAT(sign(page, 2, {item("txt", "a"), unreadable, item("xml", "<a></a>", 3)}),
              ElementsAre(failed(3, "local operator rejected the signing request", "txt"),
                          failed(1, "Bad input", "txt", 1),
                          EndsWith(R"("error":"","index":3,"transactionid":"","type":"xml"})")));
  EXPECT_THAT(sign(page, 4, {unreadable, item("xml", "<a></a>")}),
              ElementsAre(failed(7, "File not support", "txt", 1), StartsWith(R"({"code":0,)")));
}

TEST_F(Epayment, asks_no_further_in_a_list_once_the_token_has_refused_a_pin) {
  page.ask(command(1));
  std::size_t dialogs = user->dialogs().size();
  for (const auto& [code, number] :
       {std::pair{"pin_incorrect", 6}, {"pin_retries_low", 6}, {"pin_blocked", 4}}) {
    backend->signing_failure = service_error(code, "refused");
    EXPECT_THAT(sign(page, 2, {item("txt", "a"), item("xml", "<a></a>", 1)}),
                ElementsAre(failed(number, "refused", "txt"), failed(number, "refused", "xml", 1)));
    EXPECT_EQ(user->dialogs().size(), ++dialogs) << code;
  }
}

TEST_F(Epayment, takes_a_signature_only_from_the_chosen_certificate) {
  backend->plug_in(make_identity({.serial_hex = "A1B2"}, 1), "2");
  const auto entries = sign(page, 2, {item("xml", "<a></a>"), item("txt", "a")}, {{"serial", "0x00a1:b2"}});
  EXPECT_TRUE(xmlsec_accepts(data_of(entries.at(0))));
  EXPECT_TRUE(openssl_accepts_cms(as_bytes(data_of(entries.at(1))), as_bytes("a"), CmsContent::encapsulated));
  EXPECT_EQ(user->dialogs().size(), 3);  // the pairing and two PINs: nobody is asked for the token

  backend->tamper = [](auto& signatures) { signatures[0].signer_serial = "07"; };
  EXPECT_EQ(sign_xml("<a></a>"), failed(5, "Signature validate failed", "xml"));
  backend->tamper = [](auto& signatures) { signatures[0].signature.clear(); };
  EXPECT_EQ(sign_xml("<a></a>"), failed(3, "token returned an empty signature", "xml"));
}

TEST_F(Epayment, ends_a_list_when_the_page_leaves) {
  page.ask(command(1));
  const long holders_of_service = service.use_count();  // the page's session is one
  user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  page.send(command(2, {item("txt", "a", 0), item("xml", "<a></a>", 1), item("txt", "c", 2)}));
  ASSERT_TRUE(user->wait_for_dialogs(2));
  page.send(command(0));  // stands before the end of the connection
  page.leave();
  ASSERT_TRUE(wait_until([&] { return service.use_count() < holders_of_service; }));
  EXPECT_EQ(user->dialogs().size(), 2);
  EXPECT_EQ(user->open_dialogs(), 0);
  const auto rows = service->store->list_recent_requests(9).value();
  ASSERT_EQ(rows.size(), 1);
  EXPECT_EQ(rows[0].error_code, "request_cancelled");
}

using EpaymentCard = HomeTest;

TEST_F(EpaymentCard, signs_other_items_without_a_transaction_again_and_after_a_restart) {
  int amount = 0;
  for (const char* run : {"first", "second"}) {
    SCOPED_TRACE(run);
    CardSetup setup(home / "client.sqlite");
    Runtime runtime;
    Listener listener(runtime, epayment247_rules(setup.service, home / "client.sqlite"), Transport::tls);
    Page page = listener.open("/cmcplugin", {{"Origin", PORTAL}});
    for (int round = 0; round < 2; ++round) {
      const std::string xml = "<SoTien>" + std::to_string(++amount) + " ₫</SoTien>";
      const auto entries = sign(page, 2, {item("txt", xml), item("xml", xml)});
      EXPECT_TRUE(
          openssl_accepts_cms(as_bytes(data_of(entries.at(0))), as_bytes(xml), CmsContent::encapsulated));
      EXPECT_TRUE(xmlsec_accepts(data_of(entries.at(1))));
      EXPECT_TRUE(xmlsec_accepts(data_of(sign(page, 4, {item("xml", xml)}).at(0))));
    }
  }
}

}  // namespace
}  // namespace vezuz_izev
