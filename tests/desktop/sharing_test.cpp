#include "desktop/token_card.hpp"
#include "tests/desktop/frames.hpp"

namespace vezuz_izev {
namespace {

using ::testing::ElementsAre;
using ::testing::Field;

TEST(PairingForm, reads_whole_numbers_above_zero) {
  struct Case {
    std::string_view minutes, signatures;
    std::uint64_t seconds;  // 0: refused
  };
  for (const auto [minutes, signatures, seconds] :
       {Case{" 15 ", "+20", 900}, Case{"481", "10001", 28860}, Case{"18446744073709551615", "1", UINT64_MAX},
        Case{"-1", "1", 0}, Case{"+", "1", 0}, Case{"1.5", "1", 0}, Case{"", "1", 0}, Case{"0", "1", 0},
        Case{"1", "0", 0}, Case{"1", "4294967296", 0}}) {
    PairingForm form;
    form.duration_text = LineEditor(PairingForm::LONGEST_NUMBER, minutes);
    form.max_signatures_text = LineEditor(PairingForm::LONGEST_NUMBER, signatures);
    EXPECT_EQ(read_pairing_form(form).value_or(ShareRequestInput()).duration_seconds, seconds)
        << minutes << " minutes, " << signatures << " signatures";
  }
  PairingForm form;
  form.selected_origins.clear();
  EXPECT_FALSE(read_pairing_form(form));
}

TEST(ShareCard, counts_neither_below_zero_nor_down) {
  const SharedMachineRow machine{.requester_ip = "10.0.0.7",
                                 .origins = {"https://a.vn", "https://b.vn"},
                                 .reconnection_attempt = 3,
                                 .expires_at = 61,
                                 .max_signatures = 20,
                                 .remaining_signatures = 25};
  const auto line = [](std::string text) { return Field(&CardLine::text, text); };
  EXPECT_THAT(share_card_lines(machine, UtcTime()),
              ElementsAre(line("IP requester: 10.0.0.7"), line("Trạng thái: Đang kết nối lại · lần thử 3"),
                          line("Origin được cấp: https://a.vn, https://b.vn"),
                          line("Số lần ký: đã dùng 0/20 · còn 25"), line("Thời gian còn lại: 2 phút")));
}

class Sharing : public Frames {
 protected:
  void report(RemoteShareEvent event) {
    board.push_remote_share_event(std::move(event));
    draw();
  }
  ShareBoard& board = app.remote_sharing->board;
};

TEST_F(Sharing, is_asked_for_by_the_keyboard_alone) {
  ImGui::GetIO().DisplaySize = {980, 520};
  press(Key::next_control);
  press(Key::enter);
  press(Key::down, 4);
  press(Key::enter);
  rest();
  type("15");
  press(Key::next_control, 3);
  press(Key::space);
  press(Key::next_control, 10);
  EXPECT_TRUE(shows("ECUS5 VNACCS (WCF cục bộ)")) << "what has the focus is scrolled into sight";
  const ShareRequestInput input = read_pairing_form(app.pairing_form.value()).value();
  EXPECT_EQ(input.duration_seconds, 900);
  EXPECT_EQ(input.max_signatures, 20);
  ASSERT_EQ(input.origins.size(), 11);
  EXPECT_EQ(input.origins[1], shareable_sites()[2].origin_pattern);

  press(Key::next_control);
  press(Key::enter);
  EXPECT_TRUE(shows("dịch vụ ghép nối localhost:20002 chưa sẵn sàng"));
  press(Key::escape);
  EXPECT_FALSE(app.pairing_form);

  const std::string link = "http://127.0.0.1:20002/pair?request=" + std::string(3000, 'x');
  report(share_event::LinkReady{link});
  rest();
  EXPECT_FALSE(shows("Tạo link ghép nối"));
  press(Key::enter);
  EXPECT_EQ(shell.clipboard, link);
}

TEST_F(Sharing, is_ended_from_its_card) {
  const auto disconnect = std::make_shared<CancellationSignal>();
  board.show({.key = "one", .peer_name = "Kế toán", .expires_at = 4'000'000'000}, disconnect);
  press(Key::next_control, 3);
  press(Key::enter);
  EXPECT_TRUE(shows("Kế toán"));
  press(Key::next_control, 2);
  press(Key::enter);
  EXPECT_TRUE(disconnect->fired());
  EXPECT_TRUE(shows("Đang yêu cầu ngắt kết nối chia sẻ…"));
}

TEST_F(Sharing, tells_how_the_connection_stands) {
  report(share_event::Reconnecting{"Kế\ntoán", 2});
  EXPECT_EQ(app.remote_status, "Đang kết nối lại với Kế toán · lần thử 2");
  EXPECT_FALSE(find(palette::NOTICE_AMBER).empty());
  report(share_event::Ended{std::string(100'000, 'x')});
  EXPECT_TRUE(shows("ĐÃ HIỂU"));
  report(share_event::Connected{"Kế toán"});
  EXPECT_FALSE(shows("ĐÃ HIỂU"));
  EXPECT_TRUE(shows("Đã kết nối token từ xa: Kế toán"));
}

TEST_F(Sharing, a_warning_keeps_keys_and_clicks_from_the_dialogs_below) {
  app.pairing_form.emplace();
  app.update_ready.emplace();
  app.show_update_dialog = true;
  auto receiver = ask({.content = std::string(12, '\n'), .kind = ConfirmationKind::pkcs11_signing});
  rest();
  report(share_event::Ended{"Hết giờ"});
  press(Key::enter);
  EXPECT_TRUE(app.remote_warning) << "that key was meant for the dialog";
  rest();
  click(palette::ACCEPT);
  press(Key::enter, 2);
  EXPECT_FALSE(app.remote_warning);
  EXPECT_EQ(outcome(receiver), "open");
  rest();
  press(Key::enter, 2);
  EXPECT_EQ(outcome(receiver), "approved");
  EXPECT_TRUE(app.show_update_dialog);
  rest();
  press(Key::enter, 2);
  EXPECT_FALSE(app.show_update_dialog);
  EXPECT_FALSE(app.pairing_form.value().error) << "the form below was submitted";
}

}  // namespace
}  // namespace vezuz_izev
