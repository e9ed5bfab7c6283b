#include "signing/token_choice.hpp"

#include <gmock/gmock.h>

#include "tests/support/signing_setup.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr char ORIGIN[] = "https://portal.example";

TokenCertificateEntry token(std::string id, std::string name, bool remote = false) {
  return {.token_id = std::move(id), .display_name = std::move(name), .status = "ready", .remote = remote};
}

std::vector<std::string> ids(const std::vector<TokenCertificateEntry>& entries) {
  std::vector<std::string> ids;
  std::ranges::transform(entries, std::back_inserter(ids), &TokenCertificateEntry::token_id);
  return ids;
}

class TokenChoice : public ::testing::Test {
 protected:
  // A token that a paired machine shares for ORIGIN.
  RemoteTokenEntry& share(const std::string& id) {
    RemoteTokenEntry& entry = setup_.service->remote_tokens->entries[id];
    entry = {.token = token(id, "Chia sẻ", true), .origins = {ORIGIN}};
    return entry;
  }

  TokenCertificateEntry certified(const IdentityOptions& options) {
    return setup_.backend->plug_in(make_identity(options), options.common_name + options.organisation);
  }

  void know(std::vector<TokenCertificateEntry> entries) {
    ASSERT_TRUE(diff_token_inventory(setup_.service->tokens, 0, std::move(entries)));
  }

  // The chosen token, or the error's message.
  std::string choose(std::string preferred = {}, std::uint32_t count = 1) {
    TokenChoiceRequest request{ORIGIN, std::move(preferred), "Chọn", count};
    const auto chosen = runtime_.run(select_token(*setup_.service, std::move(request), gone_));
    return chosen ? chosen->token_id : chosen.error().code + ": " + chosen.error().message;
  }

  SigningSetup setup_;
  CancellationSignal gone_;
  Runtime runtime_;
};

TEST_F(TokenChoice, lists_local_tokens_first_and_by_name) {
  share("remote");
  know({token("d", "Ủy ban"), token("c", "an phát"), token("b", "AN PHÁT"), token("a", "An")});
  EXPECT_THAT(ids(list_local_and_remote_tokens(*setup_.service)), ElementsAre("a", "b", "c", "d", "remote"));
}

TEST_F(TokenChoice, reads_the_tokens_only_when_none_is_known_or_one_has_just_come) {
  EXPECT_EQ(choose(), setup_.token.token_id);
  setup_.backend->plug_in(make_identity(), "2");
  EXPECT_EQ(choose(), setup_.token.token_id);
  invalidate_token_registry(setup_.service->tokens, {setup_.token});
  EXPECT_EQ(
      runtime_.run(list_available_tokens(*setup_.service, [](const auto&) { return true; })).value().size(),
      2u);
  EXPECT_EQ(runtime_.run(refresh_token_list(*setup_.service)).value().size(), 2u);
}

TEST_F(TokenChoice, reads_them_again_once_a_certificate_has_ended) {
  auto ended = token("ended", "An Phát");
  ended.certificate_not_after = "2026-03-01T12:00:00Z";
  know({ended, token("other", "Bình Minh")});
  EXPECT_THAT(ids(list_local_and_remote_tokens(*setup_.service)), ElementsAre("other"));
  EXPECT_EQ(choose(), setup_.token.token_id) << "and not the other company's: this one may have been renewed";
}

class CountingBackend final : public SoftwareBackend {
 public:
  CountingBackend() : SoftwareBackend("") {}
  Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() override {
    ++readings;
    return SoftwareBackend::list_tokens();
  }
  int readings = 0;
};

TEST_F(TokenChoice, leaves_the_cards_alone_when_a_stranger_asks_for_ever) {
  const auto backend = std::make_shared<CountingBackend>();
  setup_.service->backend = backend;
  for (int i = 0; i < 3; ++i)
    EXPECT_EQ(choose(), "no_eligible_token: không có token nào đủ quyền hoặc quota cho origin này");
  EXPECT_EQ(backend->readings, 1);
  invalidate_token_registry(setup_.service->tokens);
  choose();
  EXPECT_EQ(backend->readings, 2) << "a token came or went";
}

// Somebody plugs or pulls a token during each of the next readings.
class RestlessBackend final : public SoftwareBackend {
 public:
  RestlessBackend(SigningService& service, int changes)
      : SoftwareBackend(""), service_(service), changes_(changes) {}

  Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() override {
    if (changes_-- > 0) invalidate_token_registry(service_.tokens);
    co_return std::vector{token("t", "T")};
  }

 private:
  SigningService& service_;
  int changes_;
};

TEST_F(TokenChoice, reads_again_once_when_tokens_change_meanwhile) {
  setup_.service->backend = std::make_shared<RestlessBackend>(*setup_.service, 1);
  EXPECT_EQ(choose(), "t");
  invalidate_token_registry(setup_.service->tokens);
  setup_.service->backend = std::make_shared<RestlessBackend>(*setup_.service, 2);
  EXPECT_EQ(choose(), "token_state_changed: USB token state changed while its certificates were being read");
}

TEST_F(TokenChoice, knows_which_tokens_may_sign) {
  struct Case {
    const char* what;
    bool eligible;
    std::function<void(RemoteTokenEntry&)> change;
  };
  for (const Case& c : {
           Case{"granted", true, [](auto&) {}},
           Case{"enough quota", true, [](auto& entry) { entry.token.quota_remaining = 3; }},
           Case{"too little quota", false, [](auto& entry) { entry.token.quota_remaining = 2; }},
           Case{"reconnecting", false, [](auto& entry) { entry.token.status = "reconnecting"; }},
           Case{"ended", false, [](auto& entry) { entry.token.active_until = "2020-01-01T00:00:00Z"; }},
           Case{"an end that cannot be read", true, [](auto& entry) { entry.token.active_until = "soon"; }},
           Case{"another website", false, [](auto& entry) { entry.origins = {"https://other.example"}; }},
           Case{"a family of websites", true, [](auto& entry) { entry.origins = {"https://*.example"}; }},
       }) {
    RemoteTokenEntry& entry = share("r");
    c.change(entry);
    const TokenCertificateEntry listed = entry.token;
    EXPECT_EQ(token_is_eligible(*setup_.service, ORIGIN, 3, listed), c.eligible) << c.what;
  }
}

TEST_F(TokenChoice, never_replaces_a_preferred_token) {
  auto blocked = token("blocked", "B");
  blocked.status = "blocked";
  know({token("a", "A"), token("c", "C"), blocked});
  EXPECT_EQ(choose("c"), "c");
  EXPECT_EQ(choose("blocked"), "no_eligible_token: không có token đủ quyền hoặc quota cho origin này");
  EXPECT_EQ(choose("gone"), "token_not_found: USB token không còn tồn tại hoặc đã bị rút");
  EXPECT_TRUE(setup_.user->dialogs().empty());
}

TEST_F(TokenChoice, asks_when_several_tokens_qualify) {
  know({token("b", "B"), token("a", "A")});
  share("r").token.quota_remaining = 1;
  setup_.user->follow([](auto&) { return choice_of("b"); });
  EXPECT_EQ(choose(), "b");

  const ConfirmationRequest dialog = setup_.user->dialogs().front();
  EXPECT_EQ(dialog.website, ORIGIN);
  EXPECT_FALSE(dialog.pin_required);
  ASSERT_EQ(dialog.choices.size(), 3u);
  EXPECT_EQ(dialog.choices.front().id, "a");

  setup_.user->follow([](auto&) { return refusal(); });
  EXPECT_EQ(choose(), "signing_rejected: local operator rejected token selection");
  setup_.user->follow([](auto&) { return approval(); });
  EXPECT_EQ(choose(), "token_selection_required: cần chọn một token để ký");
  setup_.user->follow([this](auto&) {
    setup_.service->remote_tokens->entries.clear();  // the share ends while the dialog is open
    return choice_of("r");
  });
  EXPECT_EQ(choose(), "no_eligible_token: token đã chọn không còn đủ quyền hoặc quota");
}

TEST_F(TokenChoice, names_the_company_that_signs) {
  const auto company = certified({.common_name = "CÔNG TY AN PHÁT", .organisation = "Công ty  An Phát"});
  const auto director = certified({.common_name = "Lê An", .organisation = "CÔNG TY AN PHÁT"});
  const auto elsewhere =
      certified({.common_name = "Lê An", .organisation = "CÔNG TY AN PHÚ", .tax_code = ""});
  know({company, director, elsewhere});
  const std::pair<TokenCertificateEntry, std::string> cases[] = {
      {company, "CÔNG TY AN PHÁT · MST 0101234567"},
      {director, "Lê An · CÔNG TY AN PHÁT · MST 0101234567"},
      {elsewhere, "Lê An · CÔNG TY AN PHÚ"},
  };
  for (const auto& [entry, holder] : cases) {
    EXPECT_EQ(token_label(*setup_.service, entry), "FPT-CA Thử Nghiệm · " + holder);
    EXPECT_THAT(describe_token_entry(entry, system_time()), HasSubstr("Công ty: " + holder + " · CA: "));
  }
}

TEST_F(TokenChoice, tells_the_certificates_of_one_holder_apart_however_the_name_is_spelt) {
  const std::string name = "Công ty Ế", with_other_characters = "Công\u00A0ty  E\u0302\u0301\u200B";
  const auto old = certified({.common_name = name, .organisation = name, .serial_hex = "54A1"});
  know({old});
  EXPECT_EQ(token_label(*setup_.service, old), "FPT-CA Thử Nghiệm · Công ty Ế · MST 0101234567");
  share("r").token = certified({.common_name = with_other_characters,
                                .organisation = name,
                                .issuer_name = "VIRI-CA",
                                .serial_hex = "54A2"});
  EXPECT_EQ(token_label(*setup_.service, old),
            "FPT-CA Thử Nghiệm · Công ty Ế · MST 0101234567 · S/N 54A1 · Hạn: " +
                old.certificate_not_after->substr(0, 10));
}

TEST_F(TokenChoice, fails_when_no_token_has_the_quota) {
  auto limited = token("a", "A");
  limited.quota_remaining = 4;
  know({limited});
  EXPECT_EQ(choose({}, 4), "a");
  EXPECT_EQ(choose({}, 5), "no_eligible_token: không có token nào đủ quyền hoặc quota cho origin này");
}

TEST_F(TokenChoice, describes_a_token_in_a_line) {
  const UtcTime now = parse_rfc3339("2026-03-01T12:00:00Z").value();
  auto entry = token("a", "A");
  entry.company_name = "ACME";
  entry.provider = "FPT-CA";
  entry.certificate_serial = "5404";
  EXPECT_EQ(describe_token_entry(entry, now),
            "[local] Công ty: ACME · CA: FPT-CA · S/N 5404 · Hạn: không đọc được hạn · không giới hạn");
  entry.remote = true;
  entry.tax_code = "0101234567";
  entry.quota_remaining = 7;
  entry.certificate_not_after = "2026-03-02T05:00:00+07:00";
  EXPECT_EQ(describe_token_entry(entry, now),
            "[remote] Công ty: ACME · MST 0101234567 · CA: FPT-CA · S/N 5404 · Hạn: 2026-03-01 (còn 0 ngày) "
            "· còn 7 lượt");
  entry.certificate_not_after = "2026-03-01T12:00:00Z";
  EXPECT_THAT(describe_token_entry(entry, now), HasSubstr("Hạn: đã hết hạn 2026-03-01"));
}

}  // namespace
}  // namespace vezuz_izev
