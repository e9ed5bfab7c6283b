#pragma once

#include <gmock/gmock.h>
#include <imgui.h>

#include "desktop/desktop_app.hpp"
#include "foundation/text.hpp"
#include "tests/desktop/outcome.hpp"
#include "tests/support/waiting.hpp"

// Whole frames of the window, drawn without a screen.
namespace vezuz_izev {

struct RecordingShell final : DesktopShell {
  std::vector<std::string> calls;
  std::string status;
  std::string clipboard;

  void show_window(bool request_attention) override {
    calls.push_back(request_attention ? "show with attention" : "show");
  }
  void ask_for_attention(bool asks) override { calls.push_back(asks ? "ask for attention" : "rest"); }
  void hide_window() override { calls.push_back("hide"); }
  void set_status(const std::string& text) override { status = text; }
  void copy_to_clipboard(const std::string& text) override { clipboard = text; }
};

struct Box {
  ImVec2 corner{FLT_MAX, FLT_MAX}, opposite{0, 0};
  bool empty() const { return corner.x > opposite.x; }
};

class Frames : public ::testing::Test {
 protected:
  // The old ones can't draw more than 65,536 corners at a time.
  static constexpr ImGuiBackendFlags OLD_GRAPHICS_CARD = 0,
                                     NEW_GRAPHICS_CARD = ImGuiBackendFlags_RendererHasVtxOffset;

  using Receiver = OneShot<ConfirmationAnswer>::Receiver;

  Frames() {
    service->store = SignerStore::open(":memory:").value();
    ImGui::CreateContext();
    ImGui::GetIO().DisplaySize = {1520, 760};
    ImGui::GetIO().IniFilename = nullptr;
    load_fonts(1);
    apply_theme(false);
    follow_keyboard(app, true);
    for (const int seconds : {0, 2}) app.input_guard.note_rest(now += std::chrono::seconds(seconds));
    draw();
  }
  ~Frames() override { ImGui::DestroyContext(); }

  void draw() {
    for (int tries = 0; tries < MOST_FRAME_TRIES; ++tries) {
      if (fonts_lack_characters()) load_fonts(1);
      ImGui::NewFrame();
      update_desktop_app(app);
      ImGui::Render();
      if (!take_redo_wish() && !fonts_lack_characters()) return;
    }
    ADD_FAILURE() << "the layout does not come to rest";
  }
  void draw_until(const std::function<bool()>& met) {
    ASSERT_TRUE(testing::wait_until([&] { return draw(), met(); }));
  }

  // From another program.
  void take_focus() {
    for (const bool is_here : {false, true}) follow_keyboard(app, is_here);
  }

  // Nobody touches anything for that long.
  void rest(std::chrono::milliseconds time = std::chrono::milliseconds(800)) {
    draw();
    app.input_guard.note_rest(now);
    app.input_guard.note_rest(now += time);
    draw();
  }
  void press(Key key, int times = 1) {
    for (int i = 0; i < times; ++i) {
      take_keystroke(app, key);
      draw();
    }
  }
  void type(std::string_view text) {
    take_keystroke(app, SecretText::copy_of(text));
    draw();
  }
  void click(const Shade& shade) {
    const Box box = find(shade);
    ASSERT_FALSE(box.empty());
    click_at({(box.corner.x + box.opposite.x) / 2, box.opposite.y - 4});
  }
  void click_at(ImVec2 place) {
    ImGui::GetIO().MousePos = place;
    draw();
    if (!takes_click(app)) return;
    for (const bool down : {true, false}) {
      ImGui::GetIO().MouseDown[0] = down;
      draw();
    }
  }

  static std::span<ImDrawList* const> picture() {
    return {ImGui::GetDrawData()->CmdLists, static_cast<std::size_t>(ImGui::GetDrawData()->CmdListsCount)};
  }

  // Where something is painted in that colour, pale or not.
  static Box find(const Shade& shade) {
    Box box;
    for (const ImDrawList* list : picture())
      for (const ImDrawVert& point : list->VtxBuffer) {
        if ((point.col | IM_COL32_A_MASK) != (ink(shade) | IM_COL32_A_MASK)) continue;
        box.corner = {std::min(box.corner.x, point.pos.x), std::min(box.corner.y, point.pos.y)};
        box.opposite = {std::max(box.opposite.x, point.pos.x), std::max(box.opposite.y, point.pos.y)};
      }
    return box;
  }

  // Whether the letters stand in the picture, none of them cut off. Blanks and line ends don't count.
  static ::testing::AssertionResult shows(std::string_view text) {
    std::map<std::pair<float, float>, char32_t> letters;  // by their place in the texture
    for (const ImFont* face : ImGui::GetIO().Fonts->Fonts)
      for (const ImFontGlyph& glyph : face->Glyphs)
        if (glyph.Visible) letters[{glyph.U0, glyph.V0}] = glyph.Codepoint;
    std::string seen, wanted(text);
    for (const ImDrawList* list : picture())
      for (const ImDrawCmd& part : list->CmdBuffer)
        for (int i = 0; i + 2 < static_cast<int>(part.ElemCount); i += 3) {
          const ImDrawIdx* triangle = &list->IdxBuffer[static_cast<int>(part.IdxOffset) + i];
          const ImDrawVert* const corners = list->VtxBuffer.Data + part.VtxOffset;
          const ImDrawVert &first = corners[triangle[0]], &last = corners[triangle[2]];
          const auto letter = letters.find({first.uv.x, first.uv.y});
          if (letter != letters.end() && triangle[1] == triangle[0] + 1 &&
              first.pos.y >= std::max(part.ClipRect.y, 0.0F) && last.pos.x <= part.ClipRect.z + 1 &&
              last.pos.y <= std::min(part.ClipRect.w, ImGui::GetIO().DisplaySize.y))
            append_character(seen, letter->second);
        }
    std::erase(wanted, ' ');
    if (seen.contains(wanted)) return ::testing::AssertionSuccess() << text << " is shown";
    return ::testing::AssertionFailure() << text << " is not in " << seen;
  }

  Receiver ask(ConfirmationRequest request) {
    request.asker_is_known = true;
    return ask_as_it_is(std::move(request));
  }
  Receiver ask_as_it_is(ConfirmationRequest request) {
    auto receiver = UiHandle(app.ui_commands).request_confirmation(std::move(request));
    draw();
    return receiver;
  }

  SteadyTime now;
  std::shared_ptr<SigningService> service = std::make_shared<SigningService>();
  RecordingShell shell;
  DesktopApp app{.ui_commands = std::make_shared<UiCommandQueue>(),
                 .service = service,
                 .remote_sharing = std::make_shared<RemoteSharingState>(service),
                 .token_monitor = std::make_shared<TokenMonitorShared>(),
                 .shell = shell,
                 .clock = [this] { return now; }};
};

}  // namespace vezuz_izev
