#include "signing/certificate_choice.hpp"

#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "signing/certificate_serial.hpp"
#include "tests/support/signing_setup.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr char PORTAL[] = "https://dichvucong.gdt.gov.vn";

TEST(CertificateSerial, is_read_as_websites_write_it) {
  struct Case {
    std::string_view text;
    std::string_view serial;
  };
  for (const Case& c : {Case{"0x00ab", "AB"}, Case{"00:AB", "AB"}, Case{" a-b ", "AB"}, Case{"0X0", "0"},
                        Case{"0000", "0"}, Case{"1 2", "12"}})
    EXPECT_EQ(parse_certificate_serial(c.text).value_or("?"), c.serial) << c.text;
  for (const auto text : {"0x", "--", "", " "})
    EXPECT_EQ(parse_certificate_serial(text).error().message, "certificate serial is empty") << text;
  for (const auto text : {"12G4", "0x0x1", "1.5", "１"})
    EXPECT_EQ(parse_certificate_serial(text).error().message, "certificate serial must be hexadecimal")
        << text;
  EXPECT_EQ(decimal_certificate_serial("5404FFEE0102030405060708"), "26002785122122289451773593352");
}

// What is plugged in.
struct ListedTokens final : SoftwareBackend {
  ListedTokens() : SoftwareBackend("") {}
  Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() override { co_return entries; }
  std::vector<TokenCertificateEntry> entries;
};

class CertificateChoice : public ::testing::Test {
 protected:
  CertificateChoice() {
    setup_.service->backend = backend_;
    invalidate_token_registry(setup_.service->tokens);
    setup_.service->store->record_website_pairing(PORTAL).value();
  }

  TokenCertificateEntry& plug_in(std::string id, std::string serial,
                                 std::optional<std::string> tax_code = {}) {
    entries_.push_back({.token_id = std::move(id),
                        .display_name = "T",
                        .tax_code = std::move(tax_code),
                        .certificate_subject = "CN=T",
                        .certificate_serial = std::move(serial),
                        .certificate_der = {1, 2, 3},
                        .status = "ready"});
    return entries_.back();
  }

  // The chosen token, or the error's code.
  std::string choose(std::string serial, std::string origin = PORTAL) {
    return outcome(
        select_tax_portal_certificate(*setup_.service, std::move(origin), std::move(serial), gone_));
  }
  std::string choose(const CertificateChoiceRules& rules, std::string serial) {
    return outcome(select_certificate(rules, *setup_.service, PORTAL, std::move(serial), gone_));
  }

  // The agent knows what is plugged in now.
  std::string outcome(Task<Result<SelectedCertificate>> choice) {
    runtime_.run(refresh_token_list(*setup_.service)).value();
    return outcome_of(std::move(choice));
  }

  std::string outcome_of(Task<Result<SelectedCertificate>> choice) {
    const auto chosen = runtime_.run(std::move(choice));
    error_ = chosen ? ServiceError() : chosen.error();
    return chosen ? chosen->token_id : chosen.error().code;
  }

  std::deque<std::string> dialog_contents() {
    std::deque<std::string> contents;
    for (const auto& dialog : setup_.user->dialogs()) contents.push_back(dialog.content.value_or(""));
    return contents;
  }

  SigningSetup setup_;
  std::shared_ptr<ListedTokens> backend_ = std::make_shared<ListedTokens>();
  std::vector<TokenCertificateEntry>& entries_ = backend_->entries;
  ServiceError error_;
  CancellationSignal gone_;
  Runtime runtime_;
};

TEST_F(CertificateChoice, takes_a_single_certificate_without_asking) {
  plug_in("a", "0A");
  EXPECT_EQ(choose(" "), "a");
  EXPECT_THAT(setup_.user->dialogs(), IsEmpty());
  entries_.front().certificate_der.clear();
  EXPECT_EQ(choose(""), "certificate_unavailable");
  entries_.front().status = "blocked";
  EXPECT_EQ(choose(""), "token_not_found");
}

TEST_F(CertificateChoice, serves_only_the_tax_portals_and_pairs_them_first) {
  plug_in("a", "0A");
  EXPECT_EQ(choose("", "https://epayment.customs.gov.vn"), "a");
  EXPECT_EQ(choose("", "https://other.example"), "origin_not_allowed");
  EXPECT_EQ(setup_.user->dialogs().size(), 2u);  // the two connections
  setup_.user->follow([](auto&) { return refusal(); });
  EXPECT_EQ(choose("", "https://thuedientu.gdt.gov.vn"), "website_not_paired");
  EXPECT_FALSE(setup_.service->store->website_is_paired("https://thuedientu.gdt.gov.vn").value());
}

TEST_F(CertificateChoice, finds_a_serial_in_hexadecimal_or_decimal) {
  plug_in("hexadecimal", "0123");
  plug_in("decimal", "7B");
  plug_in("other", "99");
  plug_in("unreadable", "?");
  EXPECT_EQ(choose("0x99"), "other");
  EXPECT_EQ(choose("00153"), "other");  // 0x99
  setup_.user->follow([](auto&) { return choice_of("decimal"); });
  EXPECT_EQ(choose("123"), "decimal");
  ASSERT_EQ(setup_.user->dialogs().size(), 1u);
  EXPECT_EQ(setup_.user->dialogs().front().choices.size(), 2u);
}

TEST_F(CertificateChoice, names_what_is_connected_when_the_serial_is_missing) {
  plug_in("a", "00FF", "0101234567");
  plug_in("b", "?");
  EXPECT_EQ(choose("0x1"), "certificate_serial_not_found");
  EXPECT_EQ(error_.message,
            "Chứng thư website yêu cầu (serial 0x1) không có trên USB Token. Đang kết nối: MST 0101234567, "
            "serial 255; không đọc được MST, serial ?. Hãy cắm đúng token rồi thử lại.");
  EXPECT_EQ(choose("1G"), "invalid_certificate_serial");
}

TEST_F(CertificateChoice, looks_at_the_tokens_again_before_it_says_no) {
  plug_in("old", "0A");
  EXPECT_EQ(choose(""), "old");
  plug_in("renewed", "0B");
  EXPECT_EQ(outcome_of(select_tax_portal_certificate(*setup_.service, PORTAL, "0A", gone_)), "old");
  EXPECT_EQ(outcome_of(select_tax_portal_certificate(*setup_.service, PORTAL, "0B", gone_)), "renewed");
}

TEST_F(CertificateChoice, reads_a_number_of_a_million_digits_at_once) {
  plug_in("a", "7B");
  EXPECT_EQ(choose(std::string(1'000'000, '9')), "certificate_serial_not_found");
  EXPECT_EQ(choose(std::string(1'000'000, '0') + "123"), "a");
}

TEST_F(CertificateChoice, follows_the_rules_of_each_endpoint) {
  constexpr CertificateChoiceRules PREFERS{.title = "T",
                                           .content = "choose",
                                           .content_without_serial = "missing, choose",
                                           .serial_rule = SerialRule::preferred,
                                           .shared_tokens = false};
  constexpr CertificateChoiceRules REQUIRES{.title = "T", .content = "choose"};
  plug_in("a", "7B");
  EXPECT_EQ(choose(PREFERS, "7B"), "a");
  EXPECT_EQ(choose(PREFERS, "123"), "a");  // never read as a decimal number; so the person is asked
  EXPECT_EQ(choose(REQUIRES, "123"), "certificate_serial_not_found");
  EXPECT_EQ(error_.message, "requested certificate serial was not found");
  plug_in("b", "7C");
  EXPECT_EQ(choose(PREFERS, ""), "a");
  EXPECT_THAT(dialog_contents(), ElementsAre("missing, choose", "choose"));

  auto& shared = setup_.service->remote_tokens->entries["c"];
  shared = {.token = entries_.front(), .origins = {PORTAL}};
  shared.token.token_id = "c";
  shared.token.remote = true;
  entries_.clear();
  EXPECT_EQ(choose(REQUIRES, ""), "c");
  EXPECT_EQ(choose(PREFERS, ""), "token_not_found");
  EXPECT_EQ(error_.message, "no local USB token certificate is available");
}

TEST_F(CertificateChoice, takes_the_persons_word) {
  plug_in("a", "7B");
  plug_in("b", "7C");
  struct Case {
    std::function<ConfirmationAnswer()> answer;
    std::string code;
  };
  for (const Case& c :
       {Case{[] { return refusal(); }, "certificate_selection_rejected"},
        Case{[] { return approval(); }, "certificate_selection_required"},
        Case{[] { return choice_of("z"); }, "token_not_found"}, Case{[] { return choice_of("b"); }, "b"}}) {
    setup_.user->follow([&](auto&) { return c.answer(); });
    EXPECT_EQ(choose(""), c.code);
  }
  setup_.user->follow([&](auto&) {
    gone_.fire();
    return choice_of("b");
  });
  EXPECT_EQ(choose(""), "request_cancelled");
}

}  // namespace
}  // namespace vezuz_izev
