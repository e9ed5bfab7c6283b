#include <gmock/gmock.h>
#include <imgui.h>

#include <fstream>

#include "desktop/desktop_app.hpp"
#include "desktop/drawing.hpp"
#include "foundation/encoding.hpp"

// Whole frames of the window, drawn without a screen.
namespace vezuz_izev {
namespace {

using ::testing::ElementsAre;

struct RecordingShell final : DesktopShell {
  std::vector<std::string> calls;
  std::string status;
  std::string clipboard;

  void show_window(bool request_attention) override {
    calls.push_back(request_attention ? "show with attention" : "show");
  }
  void hide_window() override { calls.push_back("hide"); }
  void set_status(const std::string& text) override { status = text; }
  void copy_to_clipboard(const std::string& text) override { clipboard = text; }
};

struct Box {
  ImVec2 corner{FLT_MAX, FLT_MAX}, opposite{0, 0};
  bool empty() const { return corner.x > opposite.x; }
};

class Frames : public testing::Test {
 protected:
  Frames() {
    service->store = SignerStore::open(":memory:").value();
    ImGui::CreateContext();
    ImGui::GetIO().DisplaySize = {1520, 760};
    ImGui::GetIO().IniFilename = nullptr;
    load_fonts(1);
    apply_theme(false);
  }
  ~Frames() override { ImGui::DestroyContext(); }

  void draw() {
    do {
      ImGui::NewFrame();
      update_desktop_app(app);
      ImGui::Render();
    } while (take_redo_wish());
  }
  template <class Condition>
  void draw_until(Condition met) {
    for (int i = 0; i < 4000 && !met(); ++i) {
      draw();
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    ASSERT_TRUE(met());
  }

  // Where something is painted in that colour.
  static Box find(const Shade& shade) {
    Box box;
    const ImDrawData& picture = *ImGui::GetDrawData();
    for (const ImDrawList* list :
         std::span(picture.CmdLists, static_cast<std::size_t>(picture.CmdListsCount)))
      for (const ImDrawVert& point : list->VtxBuffer) {
        if (point.col != ink(shade)) continue;
        box.corner = {std::min(box.corner.x, point.pos.x), std::min(box.corner.y, point.pos.y)};
        box.opposite = {std::max(box.opposite.x, point.pos.x), std::max(box.opposite.y, point.pos.y)};
      }
    return box;
  }
  void click(const Shade& shade) {
    const Box box = find(shade);
    ASSERT_FALSE(box.empty());
    ImGui::GetIO().MousePos = {(box.corner.x + box.opposite.x) / 2, (box.corner.y + box.opposite.y) / 2};
    draw();
    for (const bool down : {true, false}) {
      ImGui::GetIO().MouseDown[0] = down;
      draw();
    }
  }

  OneShot<ConfirmationAnswer>::Receiver ask(ConfirmationRequest request) {
    return UiHandle(app.ui_commands).request_confirmation(std::move(request));
  }

  std::shared_ptr<SigningService> service = std::make_shared<SigningService>();
  RecordingShell shell;
  DesktopApp app{.ui_commands = std::make_shared<UiCommandQueue>(),
                 .service = service,
                 .token_monitor = std::make_shared<TokenMonitorShared>(),
                 .shell = shell};
};

TEST_F(Frames, show_and_hide_the_window_as_asked) {
  app.close_requested = true;
  draw();
  EXPECT_FALSE(app.window_visible);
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

TEST_F(Frames, keep_the_buttons_in_sight_however_long_the_text_is) {
  ImGui::GetIO().DisplaySize = {980, 520};
  auto receiver =
      ask({.website = "https://a.vn", .content = std::string(1000, '\n') + "?", .pin_required = true});
  draw();
  const Box refusal = find(palette::REFUSE);
  ASSERT_FALSE(refusal.empty());
  EXPECT_GT(refusal.corner.y, 0);
  EXPECT_LT(refusal.opposite.y, 520);
  click(palette::REFUSE);
  EXPECT_FALSE(receiver.take().value().approved);
}

TEST_F(Frames, cancel_a_waiting_request_in_the_history_with_its_dialog) {
  const std::string id = new_uuid();
  ASSERT_TRUE(service->store->insert_signing_request({.id = id, .origin = "https://a.vn"}));
  app.selected_tab = MainTab::history;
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
