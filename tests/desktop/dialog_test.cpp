#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "tests/desktop/frames.hpp"

// What a page can and cannot do to the person through the approval dialog.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Dialogs = Frames;

const ImVec2 SMALLEST_WINDOW{980, 520}, USUAL_WINDOW{1520, 760};
const std::string MANY_LINES(300, '\n');

TEST_F(Dialogs, keep_who_asks_and_what_is_granted_in_sight_whatever_the_page_sends) {
  setenv("VEZUZ_IZEV_TSA_URL", "http://tsa.example", 1);
  const ConfirmationRequest request{
      .website = "https://thuedientu.gdt.gov.vn." + std::string(200, 'w') + ".evil.example:8443",
      .token_label =  // of a company with two certificates
      "VIRI-CA · CÔNG TY TRÁCH NHIỆM HỮU HẠN MỘT THÀNH VIÊN XUẤT NHẬP KHẨU VÀ THƯƠNG MẠI DỊCH VỤ "
      "KỸ THUẬT ĐẠI LỘC · MST 0312345678-001 · S/N 5404FFFE0B0102030405060708090A0B · Hạn: 2030-01-01",
      .technical_details = std::string(64, 'A'),
      .content = "Đầu" + MANY_LINES + "Cuối",
      .grant_notes =
          {"Phê duyệt này sẽ ghép nối website với ứng dụng ký số.",
           "Phê duyệt này cho phép website dùng token trong tương lai; mỗi chữ ký vẫn phải nhập PIN."},
      .pin_required = true,
      .kind = ConfirmationKind::pdf_signing};
  for (const ImVec2 size : {SMALLEST_WINDOW, ImVec2(1280, 680), USUAL_WINDOW, ImVec2(1280, 1000)}) {
    SCOPED_TRACE(size.y);
    ImGui::GetIO().DisplaySize = size;
    auto receiver = ask(request);
    rest();
    for (const char* text : {"Đầu", "Cuối"}) {
      EXPECT_TRUE(shows(text)) << "each dialog starts at the top, and the keys scroll it";
      EXPECT_TRUE(shows("w.evil.example:8443 USB Token " + *request.token_label));
      EXPECT_FALSE(shows("gov.vn"));
      EXPECT_TRUE(shows(request.grant_notes[0] + request.grant_notes[1]));
      EXPECT_TRUE(shows("TỪ CHỐI ĐỒNG Ý KÝ"));
      for (int page = 0; page < 500 && !shows("Cuối"); page += 50) press(Key::page_down, 50);
    }
    click(palette::REFUSE);
    EXPECT_EQ(outcome(receiver), "refused with timestamp");
  }
  unsetenv("VEZUZ_IZEV_TSA_URL");
}

TEST_F(Dialogs, show_texts_of_any_length_to_their_end) {
  const auto times = [](std::size_t count, std::string_view piece) {
    std::string text;
    while (count-- > 0) text += piece;
    return text;
  };
  const std::string endless_word = times(60'000, "i"), words = times(10'000, "và ");
  const std::string without_width = times(30'000, "\u0301");  // a line of them has no end
  ImGui::GetIO().DisplaySize = {3840, 2160};
  for (const ImGuiBackendFlags graphics_card : {OLD_GRAPHICS_CARD, NEW_GRAPHICS_CARD}) {
    ImGui::GetIO().BackendFlags = graphics_card;
    for (const std::string& text : {endless_word + "\nHết.", words + "\nHết.", "Hết." + without_width}) {
      auto receiver = ask({.website = "https://a.vn", .content = text});
      rest();
      press(Key::page_down, 50);
      EXPECT_TRUE(shows("Hết."));
    }
  }
}

TEST_F(Dialogs, have_their_letters_whatever_an_earlier_text_was_made_of) {
  std::string every_letter;
  for (char32_t letter = 0x100; letter < 0x2000; ++letter) append_character(every_letter, letter);
  auto first = ask({.id = "first", .content = every_letter});
  app.ui_commands->send(DismissConfirmation{"first"});
  auto second = ask({.content = "Tổng № 7: 100.000 ₫ = 3,60 €"});
  EXPECT_TRUE(shows("Tổng № 7: 100.000 ₫ = 3,60 €"));
}

TEST_F(Dialogs, keep_the_terms_of_a_share_in_sight_and_apart_from_what_the_other_machine_writes) {
  std::string origins = "https://*.vn";
  for (int i = 0; i < 31; ++i) origins += fmt::format(", https://portal-{}.example.com.vn", i);
  const std::string name = "Kế toán trưởng, văn phòng công ty tại Thành phố Hồ Chí Minh";
  const ConfirmationRequest request{
      .website = origins,
      .content =
          fmt::format("Máy: {0} {0} Thời gian: 5 phút\nOrigin: {1}\nEndpoint: wss://192.168.100.200:45678"
                      "/remote/v2/{2}\nKhóa xác thực: 9BDA:95BD:A1EF:8F1B",
                      name, origins, new_uuid()),
      .grant_notes =
          {"Thời gian: 480 phút", "Số lượt ký: 10000",
           "Sau khi đồng ý, ứng dụng sẽ yêu cầu PIN của các token chưa được chuẩn bị. PIN chỉ được "
           "kiểm tra với USB Token và giữ trong RAM; requester không nhận được PIN và các yêu cầu ký "
           "từ xa sẽ không mở lại hộp thoại PIN."},
      .kind = ConfirmationKind::remote_pairing};
  for (const ImVec2 size : {SMALLEST_WINDOW, USUAL_WINDOW}) {
    SCOPED_TRACE(size.y);
    ImGui::GetIO().DisplaySize = size;
    auto receiver = ask(request);
    rest();
    EXPECT_TRUE(shows("https://*.vn"));
    EXPECT_TRUE(shows("Máy: " + name));
    EXPECT_TRUE(shows(request.grant_notes[0] + request.grant_notes[1] + request.grant_notes[2]));
    EXPECT_TRUE(shows("TỪ CHỐI ĐỒNG Ý"));
    press(Key::page_down, 50);
    EXPECT_TRUE(shows("Endpoint: wss://192.168.100.200:45678/remote/v2/"));
    EXPECT_TRUE(shows("Khóa xác thực: 9BDA:95BD:A1EF:8F1B"));
    EXPECT_FALSE(shows("Thời gian: 5 phút"));
    press(Key::escape);
  }
}

TEST_F(Dialogs, show_each_site_of_a_share_in_one_piece) {
  std::string origins = "https://a.vn";
  for (const ShareableSite& site : shareable_sites()) origins += ", " + site.origin_pattern;
  auto receiver =
      ask({.website = origins, .content = "Máy: Kế toán", .kind = ConfirmationKind::remote_pairing});
  EXPECT_TRUE(shows(origins));
  EXPECT_TRUE(shows("Máy: Kế toán"));
}

TEST_F(Dialogs, show_the_whole_name_of_the_certificate_that_the_arrows_choose) {
  const auto name = [](const std::string& branch) {
    return "VIRI-CA · Công ty TNHH Thử Nghiệm Xuất Nhập Khẩu, chi nhánh " + branch +
           ", phòng kế toán tổng hợp · MST 0312345678 · hết hạn 2030-01-01";
  };
  auto receiver = ask({.choices = {{"a", name("Huế")}, {"b", name("Cần Thơ")}}});
  rest();
  EXPECT_TRUE(shows(name("Huế")));
  press(Key::down);
  EXPECT_TRUE(shows(name("Cần Thơ")));
  press(Key::enter);
  EXPECT_EQ(outcome(receiver), "approved b");
}

TEST_F(Dialogs, without_a_pin_open_on_their_list_of_certificates) {
  std::vector<ConfirmationChoice> companies;
  for (int i = 1; i <= 60; ++i) companies.push_back({std::to_string(i), fmt::format("Công ty {}.", i)});
  auto receiver = ask({.choices = companies});
  rest();
  press(Key::space);
  press(Key::down, 49);
  EXPECT_TRUE(shows("Công ty 49.")) << "the open list does not follow the choice";
  press(Key::escape, 2);
  EXPECT_EQ(outcome(receiver), "open") << "one Escape too many";
  EXPECT_FALSE(shows("Công ty 49."));
  EXPECT_TRUE(shows("Công ty 1.")) << "the choice in a list that was left counts";
  rest();
  press(Key::space);
  press(Key::down, 2);
  press(Key::enter);
  press(Key::up);
  EXPECT_EQ(outcome(receiver), "open") << "the list's keys have answered the request";
  press(Key::enter);
  EXPECT_EQ(outcome(receiver), "approved 2");

  auto clicked = ask({.choices = companies});
  rest();
  const Box refuse = find(palette::REFUSE);
  press(Key::space);
  for (int i = 0; i < 2; ++i) click_at({refuse.corner.x + 9, refuse.corner.y + 9});
  EXPECT_EQ(outcome(clicked), "open") << "a double click in the list has refused the question behind it";
}

TEST_F(Dialogs, take_two_columns_before_a_short_content_has_to_be_scrolled) {
  const ConfirmationRequest request{
      .website = "https://hoadon.d-erazado-net.example",
      .token_label =
          "VIRI-CA · CÔNG TY TNHH MỘT THÀNH VIÊN XUẤT NHẬP KHẨU VÀ THƯƠNG MẠI DỊCH VỤ KỸ THUẬT "
          "· MST 0101234567",
      .technical_details = "ABCD",
      .content =
          "Ứng dụng: D-Erazado (.net)\n\nDoanh nghiệp: Công ty Thử Nghiệm\n\n40 hóa đơn · MST 0101234567",
      .grant_notes = {"D-Erazado yêu cầu ký 40 hóa đơn trong cùng một phiên PIN.",
                      "Phê duyệt này sẽ ghép nối website với ứng dụng ký số."},
      .pin_required = true};
  for (float height = SMALLEST_WINDOW.y; height < 1000; height += 20) {
    SCOPED_TRACE(height);
    ImGui::GetIO().DisplaySize = {1024, height};
    auto receiver = ask(request);
    EXPECT_TRUE(shows("40 hóa đơn · MST 0101234567"));
    EXPECT_TRUE(shows("TỪ CHỐI ĐỒNG Ý KÝ"));
    press(Key::escape);
  }
}

TEST_F(Dialogs, are_answered_by_the_keyboard_alone) {
  setenv("VEZUZ_IZEV_TSA_URL", "http://tsa.example", 1);
  auto receiver = ask({.choices = {{"a", "An"}, {"b", "Bình"}, {"c", "Chi"}},
                       .technical_details = "ABCD",
                       .pin_required = true,
                       .kind = ConfirmationKind::pdf_signing});
  rest();
  press(Key::down);
  type("123");
  press(Key::enter);
  EXPECT_EQ(outcome(receiver), "open") << "three characters are no PIN";
  type("4");
  press(Key::previous_control);
  press(Key::enter);
  EXPECT_TRUE(shows("PAdES Baseline B")) << "Enter did not work the timestamp box";
  press(Key::previous_control, 2);
  press(Key::enter);
  EXPECT_TRUE(shows("ABCD")) << "Enter did not open the details";
  press(Key::next_control, 3);
  press(Key::enter);
  EXPECT_EQ(outcome(receiver), "approved b 1234 without timestamp");
  unsetenv("VEZUZ_IZEV_TSA_URL");
}

TEST_F(Dialogs, that_give_access_without_a_pin_open_on_the_refusal) {
  const ConfirmationRequest website{.grants_access = true},
      share{.grants_access = true, .kind = ConfirmationKind::remote_pairing};
  for (const ConfirmationRequest& request : {website, share}) {
    auto refused = ask(request);
    rest();
    press(Key::enter);
    EXPECT_EQ(outcome(refused), "refused");
    auto approved = ask(request);
    rest();
    press(Key::next_control);
    press(Key::enter);
    EXPECT_EQ(outcome(approved), "approved");
  }
}

TEST_F(Dialogs, without_a_pin_do_not_take_a_sentence_for_an_answer) {
  auto receiver = ask({.kind = ConfirmationKind::pkcs11_signing});
  rest();
  for (const char* word : {"xin", "chào", "anh"}) {
    press(Key::space);
    type(word);
    rest();
    press(Key::enter);
  }
  rest();
  press(Key::next_control);
  type("a");
  rest();
  press(Key::space);
  EXPECT_EQ(outcome(receiver), "open");
  rest(10s);
  press(Key::next_control, 2);
  press(Key::space);
  EXPECT_EQ(outcome(receiver), "approved");
}

TEST_F(Dialogs, without_a_pin_take_neither_a_click_nor_an_enter_for_an_answer_that_ends_one) {
  auto share = ask({.grants_access = true, .kind = ConfirmationKind::remote_pairing});
  rest();
  type("12345678");
  rest(2s);
  EXPECT_FALSE(hands().clicks_count) << "it looks as if it took a click";
  click(palette::ACCEPT);
  rest(600ms);
  click(palette::ACCEPT);
  EXPECT_EQ(outcome(share), "open") << "the hand has not left the button since";

  type("12");
  rest();
  press(Key::next_control);
  rest();
  press(Key::enter);
  EXPECT_EQ(outcome(share), "open") << "who noticed it and pressed Tab has refused";
  rest();
  press(Key::next_control);
  press(Key::enter);
  EXPECT_EQ(outcome(share), "approved");
}

TEST_F(Dialogs, say_where_to_click_while_the_keyboard_is_elsewhere) {
  auto known = ask({.pin_required = true});
  EXPECT_TRUE(shows("Nhập từ 4 đến 16 ký tự"));
  follow_keyboard(app, false);
  draw();
  EXPECT_TRUE(shows("Bấm vào đây để nhập mã PIN"));
  rest();
  press(Key::escape);
  rest();

  auto stranger = ask({.grants_access = true, .pin_required = true});
  EXPECT_TRUE(shows("Website mới: bấm vào đây để nhập mã PIN"));
  rest();
  click(palette::FIELD);
  draw();
  EXPECT_TRUE(shows("Nhập từ 4 đến 16 ký tự"));
  type("1234");
  press(Key::enter);
  EXPECT_EQ(outcome(stranger), "approved 1234");
}

TEST_F(Dialogs, of_a_new_website_take_the_first_pin_behind_a_click_that_can_have_been_meant_for_its_field) {
  const ConfirmationRequest signature{.grants_access = true, .pin_required = true};
  const auto sign_after_way_of = [&](float points) {
    auto receiver = ask(signature);
    rest();
    const ImVec2 field = find(palette::FIELD).corner;
    take_focus();
    app.input_guard.note_uncovered();
    ImGui::GetIO().MousePos = {field.x + 9, field.y + 9 - points};
    draw();
    click_at({field.x + 9, field.y + 9});
    type("1234");
    press(Key::enter);
    return receiver;
  };
  auto from_elsewhere = sign_after_way_of(100);
  EXPECT_EQ(outcome(from_elsewhere), "approved 1234");
  auto from_what_lay_above = sign_after_way_of(0);
  EXPECT_EQ(outcome(from_what_lay_above), "open");
  EXPECT_TRUE(shows("nhập lại cả mã"));
  rest();
  type("5678");
  press(Key::enter);
  EXPECT_EQ(outcome(from_what_lay_above), "approved 5678");

  auto by_habit = ask(signature);
  rest();
  type("1234");
  for (int i = 0; i < 3; ++i, rest()) press(Key::enter);
  EXPECT_EQ(outcome(by_habit), "open") << "an Enter too many has refused the person's own portal";
}

TEST_F(Dialogs, hold_still_and_have_no_needless_scroll_bar) {
  auto receiver = ask({.website = "https://a.vn", .content = "Một\nHai", .pin_required = true});
  rest();
  EXPECT_TRUE(find(palette::SCROLL_HANDLE).empty());
  const float buttons = find(palette::REFUSE).corner.y;
  type("1");
  EXPECT_TRUE(shows("Mã PIN cần có từ 4 đến 16 ký tự."));
  EXPECT_EQ(find(palette::REFUSE).corner.y, buttons);

  ImGui::GetIO().DeltaTime = 10;
  draw();
  std::ignore = next_frame_time(app);
  draw();
  EXPECT_EQ(next_frame_time(app), now + 1s) << "the cursor still blinks, or the spinner below turns";
}

TEST_F(Dialogs, without_a_pin_take_no_key_until_the_keyboard_has_been_quiet) {
  const ConfirmationRequest request{.kind = ConfirmationKind::pkcs11_signing};
  auto receiver = ask(request);
  for (int i = 0; i < 5; ++i) {
    rest(499ms);
    press(Key::enter);
  }
  EXPECT_TRUE(find(palette::FOCUS).empty()) << "it looks as if it took keys";
  now += 5s;  // the window's thread was held up, and keys have piled up meanwhile
  press(Key::enter);
  EXPECT_EQ(outcome(receiver), "open");
  rest();
  press(Key::enter);
  EXPECT_EQ(outcome(receiver), "approved");
}

TEST_F(Dialogs, without_a_pin_take_no_double_enter_for_an_answer_behind_a_pin_typed_by_habit) {
  auto receiver = ask({.kind = ConfirmationKind::pkcs11_signing});
  rest();
  type("12345678");
  for (int i = 0; i < 2; ++i, rest(300ms)) press(Key::enter);
  EXPECT_EQ(outcome(receiver), "open");
  rest();
  press(Key::enter);
  EXPECT_EQ(outcome(receiver), "approved");
}

// The person types in the website's own form, and looks for the ring with Tab.
TEST_F(Dialogs, let_the_keys_agree_ten_seconds_after_a_text_whatever_was_pressed_since) {
  auto receiver = ask({.grants_access = true});
  type("a");
  for (int seconds = 0; seconds < 10; ++seconds, rest(1s)) press(Key::next_control);
  press(Key::next_control);
  press(Key::enter);
  EXPECT_EQ(outcome(receiver), "approved");
}

TEST_F(Dialogs, of_strangers_stay_once_the_person_has_begun_with_them) {
  const std::function<void()> ways[] = {[this] { press(Key::page_down); },
                                        [this] { click(palette::DIALOG_HEADING); }};
  for (const auto& begin : ways) {
    auto stranger = ask_as_it_is({.id = "stranger"});
    rest();
    begin();
    auto known = ask({});
    EXPECT_EQ(app.approvals.current()->request.id, "stranger");
    app.approvals.refuse_all();
    rest(10s);
  }
}

TEST_F(Dialogs, of_strangers_that_made_room_come_back_at_the_top_of_their_text) {
  auto stranger = ask_as_it_is({.content = "Đầu" + MANY_LINES});
  auto known = ask({.content = MANY_LINES + "Cuối"});
  rest();
  press(Key::page_down, 50);
  EXPECT_TRUE(shows("Cuối"));
  press(Key::escape);
  rest(10s);
  EXPECT_TRUE(shows("Đầu"));
}

TEST_F(Dialogs, are_refused_one_at_a_time) {
  const std::function<void()> ways[] = {[this] { press(Key::escape); }, [this] { click(palette::REFUSE); }};
  for (const auto& refuse : ways) {
    auto first = ask({.pin_required = true}), second = ask({.pin_required = true});
    refuse();
    EXPECT_EQ(outcome(first), "open") << "nobody has seen it yet";
    rest(500ms);
    refuse();
    rest(130ms);
    refuse();
    EXPECT_EQ(outcome(first), "refused");
    EXPECT_EQ(outcome(second), "open");
    rest(500ms);
    refuse();
    EXPECT_EQ(outcome(second), "refused");
    rest();
  }
}

TEST_F(Dialogs, without_a_pin_are_not_approved_by_a_second_enter_or_click) {
  auto first = ask({.kind = ConfirmationKind::pkcs11_signing});
  auto second = ask({.kind = ConfirmationKind::pkcs11_signing});
  rest();
  press(Key::enter, 2);
  click(palette::ACCEPT);
  EXPECT_EQ(outcome(first), "approved");
  EXPECT_EQ(outcome(second), "open");
  rest();
  click(palette::ACCEPT);
  EXPECT_EQ(outcome(second), "approved");
}

TEST_F(Dialogs, are_new_to_the_person_when_another_brings_their_window_from_behind_others) {
  auto first = ask({.kind = ConfirmationKind::pkcs11_signing});
  rest();
  take_focus();
  auto second = ask({.pin_required = true});
  app.input_guard.note_uncovered();
  click(palette::ACCEPT);
  EXPECT_EQ(outcome(first), "open");
  rest(2s);
  click(palette::ACCEPT);
  EXPECT_EQ(outcome(first), "approved");

  rest();
  type("12");
  auto third = ask({});
  type("34");
  press(Key::enter);
  EXPECT_EQ(outcome(second), "approved 1234") << "typing was interrupted";
}

TEST_F(Dialogs, take_no_click_for_a_yes_that_may_have_been_meant_for_what_lay_above_them) {
  for (const bool grants_access : {true, false}) {
    auto receiver = ask({.grants_access = grants_access, .kind = ConfirmationKind::pkcs11_signing});
    rest();
    follow_keyboard(app, false);
    rest();
    app.input_guard.note_uncovered();
    click(palette::ACCEPT);  // which brings the keyboard
    rest(400ms);
    click(palette::ACCEPT);
    EXPECT_EQ(outcome(receiver), "open");
    rest(2s);
    click(palette::ACCEPT);
    EXPECT_EQ(outcome(receiver), "approved");
  }
}

// A page can lay a window without keyboard over the dialog, and take it away while the hand is on its way
// there.
TEST_F(Dialogs, give_no_access_by_clicks_of_a_hand_that_was_over_something_else_just_now) {
  const float height = USUAL_WINDOW.y / 2;
  for (const auto& [grants_access, comes_from, after_three_quick_clicks] :
       {std::tuple(true, ImVec2(300, height), "open"),
        {true, ImVec2(9, height), "approved"},  // from beside the window
        {false, ImVec2(300, height), "approved"}}) {
    auto receiver = ask({.grants_access = grants_access});
    rest(2s);
    app.input_guard.note_uncovered();
    ImGui::GetIO().MousePos = comes_from;
    for (int clicks = 0; clicks < 3 && app.approvals.current(); ++clicks) {
      rest(400ms);
      click(palette::ACCEPT);
    }
    EXPECT_EQ(outcome(receiver), after_three_quick_clicks);
    if (!app.approvals.current()) continue;
    rest(500ms);
    click(palette::ACCEPT);
    EXPECT_EQ(outcome(receiver), "approved");
  }
}

TEST_F(Dialogs, take_no_click_for_a_yes_in_the_rhythm_of_those_for_what_was_there) {
  const ConfirmationRequest share{
      .id = "share", .grants_access = true, .kind = ConfirmationKind::remote_pairing};
  auto withdrawn = ask(share),
       second = ask({.grants_access = true, .kind = ConfirmationKind::remote_pairing});
  const Box button = find(palette::ACCEPT);
  const ImVec2 place{button.corner.x + 9, button.corner.y + 9}, beside{place.x + 30, place.y};
  const auto click_each = [&](std::chrono::milliseconds time) {
    rest(time);
    click_at(place);
  };
  ImGui::GetIO().MousePos = place;
  rest(5s);
  app.ui_commands->send(DismissConfirmation{"share"});
  for (int clicks = 0; clicks < 9; ++clicks) click_each(400ms);
  EXPECT_EQ(outcome(second), "open");
  click_each(600ms);
  EXPECT_EQ(outcome(second), "approved") << "who sees it for two seconds has to move first";

  auto third = ask(share);
  rest(5s);
  app.input_guard.note_uncovered();
  click_each(1500ms);
  EXPECT_EQ(outcome(third), "open");
  ImGui::GetIO().MousePos = beside;
  rest(500ms);
  click_at(beside);
  EXPECT_EQ(outcome(third), "approved");
}

TEST_F(Dialogs, take_no_click_for_a_yes_where_one_has_just_refused) {
  const auto share = [](std::size_t lines) {
    return ConfirmationRequest{.content = std::string(lines, '\n') + "Hết.",
                               .grants_access = true,
                               .kind = ConfirmationKind::remote_pairing};
  };
  const auto place_of = [&](const Shade& button, std::size_t lines) {
    auto receiver = ask(share(lines));
    const Box box = find(button);
    rest();
    press(Key::escape);
    rest();
    return box;
  };
  // The page looks for the length that brings one button to where the other was.
  const Box refuse = place_of(palette::REFUSE, 300);
  std::size_t lines = 0;
  Box accept;
  while (accept.opposite.y < refuse.corner.y + 8 && lines < 50) accept = place_of(palette::ACCEPT, ++lines);
  const ImVec2 both{accept.opposite.x - 4, refuse.corner.y + 4};
  ASSERT_TRUE(both.x > refuse.corner.x && both.y > accept.corner.y && both.y < accept.opposite.y);

  auto first = ask(share(300)), second = ask(share(lines));
  rest();
  click_at(both);
  EXPECT_EQ(outcome(first), "refused");
  rest(1900ms);
  click_at(both);
  EXPECT_EQ(outcome(second), "open");
  ImGui::GetIO().MousePos = {both.x - 30, both.y};
  rest();
  click_at(both);
  EXPECT_EQ(outcome(second), "approved");
}

TEST_F(Dialogs, are_refused_by_who_closes_the_window_which_stays_for_the_next_one) {
  auto first = ask({.pin_required = true}), second = ask({.pin_required = true});
  type("12");
  for (const char* const calls : {"show with attention", "hide"}) {
    shell.calls.clear();
    rest();
    app.close_requested = true;
    draw();
    EXPECT_EQ(shell.calls.back(), calls);
  }
  EXPECT_EQ(outcome(first), "refused");
  EXPECT_EQ(outcome(second), "refused");
}

TEST_F(Dialogs, that_somebody_has_forgotten_ask_for_attention_until_they_are_back_or_nothing_is_open) {
  auto first = ask({.id = "first"});
  for (const bool comes_back : {true, false}) {
    follow_keyboard(app, false);
    shell.calls.clear();
    rest(59s);
    EXPECT_THAT(shell.calls, IsEmpty()) << "most come back by themselves";
    rest(1s);
    EXPECT_THAT(shell.calls, ElementsAre("ask for attention"));
    if (comes_back)
      follow_keyboard(app, true);
    else
      app.ui_commands->send(DismissConfirmation{"first"});
    rest(1min);
    EXPECT_THAT(shell.calls, ElementsAre("ask for attention", "rest"));
  }
  auto second = ask({});
  EXPECT_THAT(shell.calls, ElementsAre("ask for attention", "rest", "show with attention"));
}

}  // namespace
}  // namespace vezuz_izev
