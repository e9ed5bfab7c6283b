#include "desktop/main_window.hpp"

#include <fmt/format.h>
#include <imgui.h>

#include <cmath>
#include <numbers>

#include "desktop/drawing.hpp"
#include "desktop/focus.hpp"
#include "desktop/port_conflict_panel.hpp"
#include "desktop/tabs.hpp"
#include "desktop/update_dialog.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

constexpr float MENU_BAR_HEIGHT = 50;
constexpr TextStyle STATUS_LINE{.size = 15.5F, .face = Face::bold, .colour = palette::STATUS};
constexpr TextStyle PRODUCT{.face = Face::bold, .colour = palette::STRONG};

constexpr ImGuiWindowFlags BACKMOST_WINDOW = ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove |
                                             ImGuiWindowFlags_NoSavedSettings |
                                             ImGuiWindowFlags_NoBringToFrontOnFocus;

// The tabs have the numbers from `first_tab` on.
enum Control { menu_button, first_tab };

struct TabEntry {
  MainTab tab;
  Icon icon;
  std::string_view label;
};
constexpr TabEntry TABS[] = {{MainTab::tokens, Icon::locked, "Token"},
                             {MainTab::shared, Icon::network, "Đã chia sẻ"},
                             {MainTab::history, Icon::clock, "Lịch sử ký"}};

std::optional<MenuAction> draw_menu_button(const DesktopApp& app) {
  ImGui::SetCursorScreenPos({pt(10), pt(6)});
  const Pressable button = pressable(menu_button, {pt(44), pt(38)}, 7);
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  if (button.hovered || ImGui::IsPopupOpen("menu"))
    canvas.AddRectFilled(button.corner, button.opposite, ink(palette::CONTROL_HOVERED), pt(7));
  const ImVec2 centre{(button.corner.x + button.opposite.x) / 2, (button.corner.y + button.opposite.y) / 2};
  draw_icon(canvas, Icon::menu, centre, pt(28), ink(palette::MENU_GLYPH));
  if (button.pressed) ImGui::OpenPopup("menu");

  std::optional<MenuAction> chosen;
  ImGui::SetNextWindowPos({button.corner.x, button.opposite.y + pt(6)});
  ImGui::SetNextWindowSize({pt(345), 0});
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {pt(8), pt(6)});
  if (ImGui::BeginPopup("menu")) {
    enter_layer(Layer::menu);
    chosen = settings_menu(app.appearance, app.machine_name);
    if (chosen || take_key(Key::escape)) ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
  }
  ImGui::PopStyleVar();
  return chosen;
}

// Each panel returns or takes the height where it ends or begins, in pixels.
float draw_status_line(const std::string& status) {
  ImGui::SetCursorScreenPos({0, pt(MENU_BAR_HEIGHT)});
  separator();
  ImGui::SetCursorScreenPos({0, pt(MENU_BAR_HEIGHT + 10)});
  centred_text(status, STATUS_LINE);
  return ImGui::GetItemRectMax().y + pt(10);
}

float about_header(float bottom, const std::optional<StagedUpdate>& update, bool& update_clicked) {
  const float line = text_size("Direr", PRODUCT).y;
  const float row = update ? pt(UPDATE_BUTTON_HEIGHT) : line;
  const float top = bottom - pt(16) - row;
  ImGui::SetCursorScreenPos({0, top});
  separator();
  ImGui::SetCursorScreenPos({pt(16), top + pt(8) + std::floor((row - line) / 2)});
  text("Direr", PRODUCT);
  next_in_row(12);
  vertical_separator();
  next_in_row(12);
  text(fmt::format("Build {}", settings::BUILD_TIME), {.colour = palette::STATUS});
  if (!update) return top;
  next_in_row(12);
  vertical_separator();
  ImGui::SetCursorScreenPos({ImGui::GetItemRectMax().x + pt(12), top + pt(8)});
  update_clicked = update_button(*update);
  return top;
}

// A disc of light that fades out towards its edge.
void draw_glow(ImVec2 centre, float radius) {
  constexpr int EDGES = 64;
  const ImU32 light = ink(palette::GLOW);
  const ImVec2 untextured = ImGui::GetFontTexUvWhitePixel();
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.PrimReserve(EDGES * 3, EDGES + 1);
  const unsigned middle = canvas._VtxCurrentIdx;
  canvas.PrimWriteVtx(centre, untextured, light);
  for (unsigned edge = 0; edge < EDGES; ++edge) {
    const float angle = static_cast<float>(edge) * 2 * std::numbers::pi_v<float> / EDGES;
    const ImVec2 rim{centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)};
    canvas.PrimWriteVtx(rim, untextured, light & ~IM_COL32_A_MASK);
    for (const unsigned corner : {middle, middle + 1 + edge, middle + 1 + (edge + 1) % EDGES})
      canvas.PrimWriteIdx(static_cast<ImDrawIdx>(corner));
  }
}

void draw_background(ImVec2 corner, ImVec2 opposite) {
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  const ImVec2 size{opposite.x - corner.x, opposite.y - corner.y};
  const ImU32 top = ink(palette::GRADIENT_TOP), bottom = ink(palette::GRADIENT_BOTTOM);
  canvas.PushClipRect(corner, opposite, true);
  canvas.AddRectFilledMultiColor(corner, opposite, top, top, bottom, bottom);
  draw_glow({corner.x + 0.18F * size.x, corner.y + 0.18F * size.y}, pt(300));
  draw_glow({opposite.x - 0.14F * size.x, opposite.y - 0.12F * size.y}, pt(380));
  canvas.PopClipRect();
}

std::optional<MainTab> main_tabs(MainTab selected_tab) {
  std::optional<MainTab> chosen;
  for (const auto& [tab, icon, label] : TABS) {
    const bool selected = tab == selected_tab;
    const TextStyle style{.size = 17, .colour = selected ? palette::SELECTION_STROKE : palette::CONTROL_TEXT};
    if (tab != TABS[0].tab) next_in_row(6);
    const float width = pt(12 + 30 + 12) + text_size(label, style).x;
    const Pressable place = pressable(first_tab + static_cast<int>(tab), {width, pt(38)}, 7);
    ImDrawList& canvas = *ImGui::GetWindowDrawList();
    if (selected || place.hovered)
      canvas.AddRectFilled(place.corner, place.opposite,
                           ink(selected ? palette::SELECTION : palette::CONTROL_HOVERED), pt(7));
    const float middle = (place.corner.y + place.opposite.y) / 2;
    draw_icon(canvas, icon, {place.corner.x + pt(23), middle}, pt(21), ink(style.colour));
    draw_text({place.corner.x + pt(42), middle}, label, style);
    if (place.pressed) chosen = tab;
  }
  return chosen;
}

void central_panel(const DesktopApp& app, MainWindowActions& actions) {
  actions.force_stop = port_conflict_panel(app);
  for (const auto* error : {&app.damage, &app.reconciliation_error, &app.history_error, &app.cancel_error})
    if (*error) text(**error, {.colour = palette::RED});
  if (app.update_notice) text(*app.update_notice, {.colour = palette::NOTICE_GREEN});
  actions.tab = main_tabs(app.selected_tab);
  separator();
  if (app.remote_status) {
    space(6);
    text(*app.remote_status,
         {.size = 30,
          .face = Face::bold,
          .colour = app.remote_reconnecting ? palette::NOTICE_AMBER : palette::NOTICE_RED});
    space(6);
  }
  ImGui::PushID(static_cast<int>(app.selected_tab));  // each tab is scrolled by itself
  switch (app.selected_tab) {
    case MainTab::tokens:
      token_tab(app.monitor_status, app.tokens);
      break;
    case MainTab::shared:
      actions.disconnect_share = shared_tab(app.shared_machines);
      break;
    case MainTab::history:
      actions.cancel_request = history_tab(app.history);
      break;
  }
  ImGui::PopID();
}

}  // namespace

MainWindowActions draw_main_window(const DesktopApp& app) {
  MainWindowActions actions;
  const ImVec2 size = ImGui::GetIO().DisplaySize;
  ImGui::SetNextWindowPos({0, 0});
  ImGui::SetNextWindowSize(size);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {0, 0});
  ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 0);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
  ImGui::PushStyleColor(ImGuiCol_WindowBg, ink(palette::PANEL));
  ImGui::Begin("main", nullptr, BACKMOST_WINDOW);
  enter_layer(Layer::main_window);
  ImGui::PopStyleColor();
  ImGui::PopStyleVar(3);

  actions.menu = draw_menu_button(app);
  const float top = draw_status_line(app.status);
  const float bottom = about_header(size.y, app.update_ready, actions.update);
  draw_background({0, top}, {size.x, bottom});
  // Its margin lies inside, where a focus ring is not cut off.
  ImGui::SetCursorScreenPos({0, top});
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {pt(16), pt(12)});
  ImGui::BeginChild("central", {size.x, bottom - top}, false, ImGuiWindowFlags_AlwaysUseWindowPadding);
  ImGui::PopStyleVar();
  central_panel(app, actions);
  ImGui::EndChild();
  ImGui::End();
  return actions;
}

}  // namespace vezuz_izev
