#include <gtest/gtest.h>

#include "desktop/appearance.hpp"
#include "desktop/desktop_app.hpp"
#include "desktop/display_text.hpp"
#include "desktop/history_card.hpp"
#include "desktop/token_card.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

using std::pair;

TEST(DisplayText, hides_nothing_and_joins_accents_to_their_letters) {
  using namespace std::string_view_literals;
  for (const auto& [text, shown] : {pair{"Tờ khai\nthuế"sv, "Tờ khai\nthuế"sv},
                                    {"e\u0302\u0301"sv, "ế"sv},
                                    {"one\0two"sv, "one\uFFFDtwo"sv},
                                    {"broken \xC3("sv, "broken \uFFFD("sv},
                                    {"line\r\nline"sv, "line\nline"sv}})
    EXPECT_EQ(displayable(text), shown);
  EXPECT_EQ(displayable_line("two\nlines\tand a tab ộ"), "two lines and a tab ộ");
}

TEST(DisplayText, is_composed_however_long_and_loses_its_middle_when_endless) {
  const auto times = [](int count, std::string_view piece) {
    std::string text;
    while (count-- > 0) text += piece;
    return text;
  };
  EXPECT_EQ(displayable(times(9'000, "o\u0323\u0302")), times(9'000, "ộ"));
  const std::string shown = displayable("Tờ khai " + times(4'000'000, "ộ") + " hết");
  EXPECT_LT(shown.size(), 64 << 10);
  EXPECT_TRUE(shown.starts_with("Tờ khai ộ") && shown.contains("ộ…ộ") && shown.ends_with("ộ hết"));
}

TEST(DisplayText, is_shortened_in_its_middle_by_characters) {
  std::string text;
  for (int i = 0; i < 601; ++i) text += "ộ";
  const std::string shortened = shorten_text(text, 600);
  EXPECT_EQ(character_count(shortened), 600);
  EXPECT_EQ(shortened.find("…"), 299 * std::string_view("ộ").size());
  EXPECT_EQ(shorten_text(shortened, 600), shortened);
}

std::string line_with(const std::vector<CardLine>& lines, Icon icon, std::size_t which = 0) {
  for (const CardLine& line : lines)
    if (line.icon == icon && which-- == 0) return line.text;
  return {};
}

TEST(TokenCard, tells_how_long_the_certificate_lasts) {
  const UtcTime now = parse_rfc3339("2026-08-02T12:00:00Z").value();
  for (const auto& [end, line] :
       {pair{"2026-08-03T12:00:00Z", "Chứng thư: còn 1 ngày, hết hạn 2026-08-03 12:00 UTC"},
        {"2026-08-03T11:59:59Z", "Chứng thư: còn 23 giờ, hết hạn 2026-08-03 11:59 UTC"},
        {"2026-08-02T19:00:30+07:00", "Chứng thư: còn 1 giờ, hết hạn 2026-08-02 12:00 UTC"},
        {"2026-08-02T12:00:00Z", "Chứng thư: đã hết hạn từ 2026-08-02 12:00 UTC"},
        {"soon", "Chứng thư: chưa đọc được hạn từ certificate"}})
    EXPECT_EQ(line_with(token_card_lines({.certificate_not_after = end}, now), Icon::certificate), line)
        << end;
}

TEST(TokenCard, tells_what_is_left_of_the_quota) {
  const UtcTime now = parse_rfc3339("2026-08-02T12:00:00Z").value();
  const TokenCertificateEntry local, limited{.quota_remaining = 7}, endless_share{.remote = true},
      share{.quota_remaining = 3, .active_until = "2026-08-02T12:01:01Z", .remote = true},
      ended_share{.quota_remaining = 3, .active_until = "2026-08-02T11:00:00Z", .remote = true};
  for (const auto& [token, line] : {pair{local, "Số lượt ký: không giới hạn / token không cung cấp quota"},
                                    {limited, "Còn 7 lượt ký"},
                                    {endless_share, "Còn không giới hạn lượt ký · còn không rõ thời hạn"},
                                    {share, "Còn 3 lượt ký · còn 2 phút"},
                                    {ended_share, "Còn 3 lượt ký · còn 0 phút"}})
    EXPECT_EQ(line_with(token_card_lines(token, now), Icon::network), line);
}

TEST(HistoryCard, does_not_call_an_unconfirmed_signature_a_failure) {
  using State = SigningRequestState;
  for (const auto& [state, error, text] :
       {std::tuple{State::failed, "completion_unconfirmed", "Chưa xác định kết quả"},
        {State::succeeded, "completion_unconfirmed", "Chưa xác định kết quả"},
        {State::failed, "pin_incorrect", "Thất bại"},
        {State::pending_confirmation, nullptr, "... Chờ xác nhận"}}) {
    SigningRequestRecord record{.state = state};
    if (error) record.error_code = error;
    EXPECT_EQ(outcome_label(record).text, text);
    EXPECT_EQ(history_card(record).can_cancel, state == State::pending_confirmation);
  }
}

TEST(HistoryCard, knows_programs_from_websites) {
  const SigningRequestRecord program{.origin = "PKCS#11 · ", .token_id = std::string(37, 'a') + "z"};
  EXPECT_TRUE(history_card(program).pkcs11);
  EXPECT_EQ(history_card(program).requester, "");
  EXPECT_EQ(history_card(program).lines[1].text,
            "Khóa: " + std::string(17, 'a') + "…" + std::string(17, 'a') + "z");
  EXPECT_FALSE(history_card({.origin = "PKCS#11"}).pkcs11);
}

class DarkMode : public testing::Test {
 protected:
  void SetUp() override { TearDown(); }
  void TearDown() override {
    unsetenv("GTK_THEME");
    unsetenv("COLOR_SCHEME");
  }
  static auto settings(std::string colour_scheme, std::string theme) {
    return [=](const std::string& key) -> std::optional<std::string> {
      return key == "color-scheme" ? colour_scheme : theme;
    };
  }
};

TEST_F(DarkMode, follows_the_settings_unless_a_variable_says_dark) {
  EXPECT_FALSE(detect_dark_mode([](const std::string&) { return std::nullopt; }));
  EXPECT_TRUE(detect_dark_mode(settings("'prefer-dark'", "'Adwaita'")));
  EXPECT_TRUE(detect_dark_mode(settings("'default'", "'Yaru-Dark'")));
  EXPECT_FALSE(detect_dark_mode(settings("'prefer-light'", "'Yaru'")));

  setenv("GTK_THEME", "Adwaita", 1);
  EXPECT_TRUE(detect_dark_mode(settings("'prefer-dark'", "'Adwaita'")))
      << "a variable without the word ended the search";
  setenv("GTK_THEME", "Adwaita:DARK", 1);
  EXPECT_TRUE(detect_dark_mode([](const std::string&) -> std::optional<std::string> {
    ADD_FAILURE() << "asked another program in vain";
    return {};
  }));
}

TEST(Status, tells_first_that_somebody_waits) {
  using Phase = TokenMonitorStatus::Phase;
  EXPECT_EQ(status_text(true, Phase::failed, 0), "Chờ xác nhận ký");
  EXPECT_EQ(status_text(false, Phase::ready, 2), "Đã nhận USB Token (2 chứng thư)");
  EXPECT_EQ(status_text(false, Phase::failed, 2), "Đã nhận token (2 chứng thư)");
  EXPECT_EQ(status_text(false, Phase::ready, 0), "Chưa cắm token");
}

}  // namespace
}  // namespace vezuz_izev
