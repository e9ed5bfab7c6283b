#include "tests/desktop/frames.hpp"

#include <fmt/format.h>

#include <fstream>
#include <future>

#include "foundation/encoding.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;

TEST_F(Frames, show_and_hide_the_window_as_asked) {
  app.close_requested = true;
  draw();
  EXPECT_FALSE(app.window_visible);
  EXPECT_GE(next_frame_time(app), now + 10s) << "hidden, it has nothing to draw";
  app.tray_commands = {TrayCommand::show_window, TrayCommand::hide_window};
  draw();
  auto waiting = ask({});
  draw();
  EXPECT_EQ(shell.status, "Chờ xác nhận ký");
  app.ui_commands->send(ShowWindow{});
  draw();
  EXPECT_THAT(shell.calls, ElementsAre("hide", "show", "hide", "show with attention", "show with attention"));
  app.tray_commands = {TrayCommand::quit};
  draw();
  EXPECT_TRUE(app.quitting);
}

TEST_F(Frames, lead_the_tab_key_through_every_control_and_round_again) {
  ASSERT_TRUE(service->store->insert_signing_request({.id = new_uuid(), .origin = "https://a.vn"}));
  rest(1s);
  press(Key::next_control, 4);
  press(Key::enter);
  ASSERT_EQ(app.selected_tab, MainTab::history);
  draw_until([] { return shows("Hủy"); });
  press(Key::next_control);
  EXPECT_NEAR(find(palette::FOCUS).corner.x, find(palette::ACTION_RED).corner.x, 6);
  press(Key::next_control);
  press(Key::space);
  EXPECT_TRUE(shows("Chế độ giao diện"));
  press(Key::escape);
  EXPECT_FALSE(shows("Chế độ giao diện"));
}

TEST_F(Frames, scroll_each_tab_by_itself) {
  for (int i = 0; i < 30; ++i)
    app.remote_sharing->board.show(
        {.key = std::to_string(i), .peer_name = fmt::format("Máy {}.", i), .expires_at = 4'000'000'000},
        std::make_shared<CancellationSignal>());
  for (int i = 0; i < 30; ++i)
    ASSERT_TRUE(service->store->insert_signing_request(
        {.id = new_uuid(), .origin = fmt::format("https://{}.vn", i)}));
  app.selected_tab = MainTab::shared;
  rest(1s);
  draw_until([this] { return !app.history.empty(); });
  EXPECT_TRUE(shows("Máy 0."));
  press(Key::page_down);
  EXPECT_FALSE(shows("Máy 0."));
  app.selected_tab = MainTab::history;
  draw();
  EXPECT_TRUE(shows(app.history.front().requester));
  app.selected_tab = MainTab::shared;
  draw();
  EXPECT_FALSE(shows("Máy 0.")) << "it was left further down";
}

TEST_F(Frames, cancel_a_waiting_request_in_the_history_with_its_dialog) {
  const std::string id = new_uuid();
  ASSERT_TRUE(service->store->insert_signing_request({.id = id, .origin = "https://a.vn"}));
  app.selected_tab = MainTab::history;
  rest(1s);
  draw_until([this] { return !app.history.empty(); });
  draw();
  // An open dialog would cover the button, so it comes after the click; the store is held up until then.
  std::promise<void> dialog_is_open;
  app.store_work.submit([opened = dialog_is_open.get_future()]() -> Background::Completion {
    opened.wait();
    return {};
  });
  click(palette::ACTION_RED);
  auto receiver = ask({.id = id});
  draw();
  dialog_is_open.set_value();
  draw_until([&] { return receiver.settled().fired(); });
  EXPECT_FALSE(receiver.take().value().approved);
  draw_until([this] { return !app.history.front().can_cancel; });
  EXPECT_EQ(app.history.front().error_line, "Mã lỗi: cancelled_by_operator");
}

TEST_F(Frames, show_a_history_of_endless_texts) {
  const std::string endless(17'000, 'i');
  for (int i = 0; i < 100; ++i)
    ASSERT_TRUE(service->store->insert_signing_request(
        {.id = new_uuid(), .client_request_id = endless, .origin = "https://" + endless}));
  app.selected_tab = MainTab::history;
  ImGui::GetIO().DisplaySize = {3840, 2160};
  rest(1s);
  for (const ImGuiBackendFlags graphics_card : {OLD_GRAPHICS_CARD, NEW_GRAPHICS_CARD}) {
    ImGui::GetIO().BackendFlags = graphics_card;
    draw_until([] { return shows("https://iii"); });
  }
}

TEST_F(Frames, show_a_failed_cancel_until_the_next_tick) {
  app.cancel_error = "Không thể hủy yêu cầu: database is locked";
  draw_until([this] { return !app.reading_history; });
  EXPECT_TRUE(shows("database is locked"));
  rest(1s);
  EXPECT_FALSE(shows("database is locked"));
}

TEST(Tray, says_why_it_has_no_menu_without_a_screen) {
  EXPECT_THAT(Tray::install({}, {}).error().message,
              ::testing::StartsWith("could not create the tray menu: "));
}

TEST(Fonts, pass_over_files_that_are_none) {
  const auto folder = std::filesystem::temp_directory_path() / new_uuid();
  std::filesystem::create_directory(folder);
  std::ofstream(folder / "empty.ttf") << "";
  std::ofstream(folder / "damaged.ttf") << "no font at all";
  const auto good = system_font_families()[2];  // always installed with the program
  const auto search = find_system_font(
      {{folder / "missing.ttf", {}}, {folder / "empty.ttf", {}}, {folder / "damaged.ttf", {}}, good});
  std::filesystem::remove_all(folder);
  EXPECT_FALSE(search.regular.empty());
  EXPECT_THAT(search.unusable, ElementsAre((folder / "missing.ttf").native() + ": No such file or directory",
                                           (folder / "empty.ttf").native() + ": empty font file",
                                           (folder / "damaged.ttf").native() + ": damaged font file"));
}

}  // namespace
}  // namespace vezuz_izev
