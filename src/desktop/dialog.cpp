#include "desktop/dialog.hpp"

#include <fmt/format.h>
#include <imgui_internal.h>

#include <algorithm>
#include <map>
#include <utility>

namespace vezuz_izev {
namespace {

constexpr float TITLE_HEIGHT = 36;
constexpr float BOTTOM_MARGIN = 18;
constexpr float CLEARANCE = 8;  // to each edge of the main window
constexpr float ONE_LINE = 22;

constexpr ImGuiWindowFlags DIALOG_WINDOW =
    ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoCollapse |
    ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoScrollWithMouse |
    ImGuiWindowFlags_NoBackground | ImGuiWindowFlags_NoBringToFrontOnFocus;

// What each dialog asked for and measured when it was last drawn.
std::map<Layer, ImVec2> sizes;

void remember(float& kept, float measured) {
  if (std::exchange(kept, measured) != measured) redo_frame();
}

// From the window's top to the end of the last thing.
float height_so_far() {
  const float spacing = ImGui::GetStyle().ItemSpacing.y;
  return ImGui::GetCursorPosY() - spacing;
}

// The dialog's own ground hides whole what lies behind it.
void draw_ground(const DialogStyle& style) {
  const ImVec2 corner = ImGui::GetWindowPos();
  const ImVec2 opposite{corner.x + ImGui::GetWindowWidth(), corner.y + ImGui::GetWindowHeight()};
  const float title_bottom = corner.y + pt(TITLE_HEIGHT);
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.PushClipRectFullScreen();
  if (style.dimming) canvas.AddRectFilled({0, 0}, ImGui::GetIO().DisplaySize, ink(*style.dimming));
  draw_shadow(corner, opposite);
  canvas.AddRectFilled(corner, opposite, ink(palette::WINDOW), pt(6));
  canvas.AddRectFilled(corner, {opposite.x, title_bottom}, ink(palette::DIALOG_TITLE_BAR), pt(6),
                       ImDrawFlags_RoundCornersTop);
  canvas.AddRect(corner, opposite, ink(palette::WINDOW_STROKE), pt(6));
  canvas.PopClipRect();
  canvas.PushClipRect({corner.x + pt(16), corner.y}, {opposite.x - pt(16), title_bottom}, true);
  draw_text({corner.x + pt(16), corner.y + pt(TITLE_HEIGHT / 2)}, style.title,
            {.face = Face::bold, .colour = palette::STRONG});
  canvas.PopClipRect();
  ImGui::SetCursorPosY(pt(TITLE_HEIGHT + 14));
}

// Sizes the child window that is begun next. Left to itself, ImGui decides on the bar one frame late.
ScrollStyle fitted_style(ScrollFit& fit, float most) {
  fit.shown = std::clamp(fit.content, 1.0F, std::clamp(fit.room(), pt(ONE_LINE), pt(most)));
  if (std::exchange(fit.fresh, false)) ImGui::SetNextWindowScroll({0, 0});
  return {.height = fit.shown, .bar = fit.content > fit.shown};
}

}  // namespace

Dialog::Dialog(const DialogStyle& style) : layer_(style.layer) {
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  const float widest = display.x - 2 * pt(CLEARANCE);
  const float width = std::min(pt(style.width), widest);
  const bool resizable = style.smallest_width > 0;
  ImVec2& size = sizes[layer_];
  const bool keeps_width = std::exchange(size.x, width) == width && resizable;
  // One that is too high for the main window shows its upper end, which says what it is about.
  ImGui::SetNextWindowPos({display.x / 2, std::max(display.y, size.y) / 2}, ImGuiCond_Always, {0.5F, 0.5F});
  ImGui::SetNextWindowSize(size, keeps_width ? ImGuiCond_Appearing : ImGuiCond_Always);
  ImGui::SetNextWindowSizeConstraints({std::min(pt(style.smallest_width), widest), size.y}, {widest, size.y});
  ImGui::Begin(fmt::format("dialog {}", static_cast<int>(layer_)).c_str(), nullptr,
               DIALOG_WINDOW | (resizable ? 0 : ImGuiWindowFlags_NoResize));
  enter_layer(layer_);
  draw_ground(style);
  ImGui::BeginDisabled(top_layer() > layer_ && top_layer() != Layer::menu);
}

Dialog::~Dialog() {
  ImGui::EndDisabled();
  remember(sizes[layer_].y, height_so_far() + pt(BOTTOM_MARGIN));
  ImGui::End();
}

float ScrollFit::room() const {
  return ImGui::GetIO().DisplaySize.y - 2 * pt(CLEARANCE) - around;
}

void ScrollFit::measure_around() {
  remember(around, height_so_far() + pt(BOTTOM_MARGIN) - shown);
}

FittedScroll::FittedScroll(int id, ScrollFit& fit, float most)
    : fit_(fit), scroll_(id, fitted_style(fit, most)) {}

FittedScroll::~FittedScroll() {
  // A child window that lies outside its parent is not laid out; the parent grows with the next try.
  if (!ImGui::GetCurrentWindowRead()->SkipItems) remember(fit_.content, height_so_far());
}

}  // namespace vezuz_izev
