#include "desktop/drawing.hpp"

#include <imgui_internal.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "desktop/focus.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::chrono::milliseconds SLOWEST_REDRAW(1000);

// No screen shows more letters beside each other, but those without a width would never fill it.
constexpr std::size_t LONGEST_LINE = 4000;

bool dark_theme = false;
std::chrono::milliseconds redraw_wish = SLOWEST_REDRAW;
bool redo_wish = false;

ImU32 pack(Colour colour) {
  return IM_COL32(colour.red, colour.green, colour.blue, colour.alpha);
}

ImU32 faded(ImU32 colour, float factor) {
  const auto alpha = static_cast<float>(colour >> IM_COL32_A_SHIFT) * factor;
  return (colour & ~IM_COL32_A_MASK) | static_cast<ImU32>(alpha) << IM_COL32_A_SHIFT;
}

float room() {
  return ImGui::GetContentRegionAvail().x;
}

// Cuts the first line off, as it will be seen. Where no wrapping is wanted the width is 0.
std::string_view take_line(std::string_view& text, const ImFont& letters, float wrap_width) {
  const std::string_view whole = text.substr(0, text.find('\n'));
  std::string_view line = whole;
  if (wrap_width > 0) {
    const char* const start = whole.data();
    const auto fitting = letters.CalcWordWrapPositionA(1, start, start + whole.size(), wrap_width) - start;
    line = fitting > 0 ? whole.substr(0, static_cast<std::size_t>(fitting)) : shorten(whole, 1);
  }
  line = shorten(line, LONGEST_LINE);
  text.remove_prefix(line.size());
  if (line.size() < whole.size()) text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  if (text.starts_with('\n')) text.remove_prefix(1);
  return line;
}

// ImGui numbers the corners of what it draws with 16 bits. It can begin anew, but not within one text, nor on
// old graphics cards at all.
bool has_room(const ImDrawList& canvas, std::string_view line) {
  constexpr std::size_t MOST_CORNERS = 50'000;  // the rest is for what is not text
  return canvas.Flags & ImDrawListFlags_AllowVtxOffset ||
         canvas._VtxCurrentIdx + 4 * line.size() <= MOST_CORNERS;
}

void write(ImVec2 place, std::string_view text, const TextStyle& style, ImU32 colour, float wrap_width = 0) {
  const ImFont& letters = *font(style.face, style.size);
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  const float top = canvas.GetClipRectMin().y, bottom = canvas.GetClipRectMax().y;
  for (; !text.empty() && place.y < bottom; place.y += letters.FontSize) {
    const std::string_view line = take_line(text, letters, wrap_width);
    if (place.y + letters.FontSize > top && has_room(canvas, line))
      canvas.AddText(&letters, letters.FontSize, place, colour, line.data(), line.data() + line.size());
  }
}

}  // namespace

void apply_theme(bool dark) {
  dark_theme = dark;
  ImGuiStyle& style = ImGui::GetStyle();
  style = ImGuiStyle();
  style.WindowPadding = {pt(16), pt(16)};
  style.FramePadding = {pt(16), pt(9)};
  style.ItemSpacing = {pt(10), pt(9)};
  style.WindowRounding = style.PopupRounding = pt(6);
  style.FrameRounding = pt(7);
  style.ScrollbarSize = pt(10);
  style.GrabMinSize = pt(24);
  style.ScrollbarRounding = pt(5);
  style.WindowBorderSize = style.PopupBorderSize = 1;
  style.ChildBorderSize = 0;

  const std::pair<ImGuiCol, Shade> colours[] = {
      {ImGuiCol_Text, palette::BODY},
      {ImGuiCol_PopupBg, palette::WINDOW},
      {ImGuiCol_Border, palette::WINDOW_STROKE},
      {ImGuiCol_ScrollbarBg, same({128, 140, 160, 36})},
      {ImGuiCol_ScrollbarGrab, palette::SCROLL_HANDLE},
      {ImGuiCol_ScrollbarGrabHovered, palette::CONTROL_STROKE_HOVERED},
      {ImGuiCol_ScrollbarGrabActive, palette::CONTROL_STROKE_HOVERED},
      {ImGuiCol_ResizeGrip, same({0, 0, 0, 0})},
      {ImGuiCol_ResizeGripHovered, palette::SCROLL_HANDLE},
      {ImGuiCol_ResizeGripActive, palette::CONTROL_STROKE_HOVERED},
  };
  for (const auto& [place, shade] : colours) style.Colors[place] = ImGui::ColorConvertU32ToFloat4(ink(shade));
}

ImU32 ink(const Shade& shade) {
  return pack(dark_theme ? shade.dark : shade.light);
}

void redraw_within(std::chrono::milliseconds time) {
  redraw_wish = std::min(redraw_wish, time);
}
std::chrono::milliseconds take_redraw_wish() {
  return std::exchange(redraw_wish, SLOWEST_REDRAW);
}

void redo_frame() {
  redo_wish = true;
}
bool layout_is_settled() {
  return !redo_wish;
}
bool take_redo_wish() {
  return std::exchange(redo_wish, false);
}

ImVec2 text_size(std::string_view text, const TextStyle& style, float wrap_width) {
  use_characters(text);
  const ImFont& letters = *font(style.face, style.size);
  ImVec2 size(0, 0);
  do {
    const std::string_view line = take_line(text, letters, wrap_width);
    const ImVec2 line_size =
        letters.CalcTextSizeA(letters.FontSize, FLT_MAX, 0, line.data(), line.data() + line.size());
    size = {std::max(size.x, line_size.x), size.y + letters.FontSize};
  } while (!text.empty());
  return {std::ceil(size.x), size.y};
}

void text(std::string_view text, const TextStyle& style) {
  const float wrap_width = std::max(room(), 1.0F);
  const ImVec2 size = text_size(text, style, wrap_width);
  const float above = std::floor(std::max(pt(style.row_height) - size.y, 0.0F) / 2);
  ImGui::Dummy({size.x, std::max(size.y, pt(style.row_height))});
  const ImVec2 corner = ImGui::GetItemRectMin();
  if (ImGui::IsItemVisible()) write({corner.x, corner.y + above}, text, style, ink(style.colour), wrap_width);
}

void centred_text(std::string_view text, const TextStyle& style) {
  const float margin = (room() - text_size(text, style).x) / 2;
  ImGui::SetCursorPosX(ImGui::GetCursorPosX() + std::floor(std::max(margin, 0.0F)));
  vezuz_izev::text(text, style);
}

void draw_text(ImVec2 left_middle, std::string_view text, const TextStyle& style, float wrap_width) {
  const float height = text_size(text, style, wrap_width).y;
  write({left_middle.x, std::floor(left_middle.y - height / 2)}, text, style, ink(style.colour), wrap_width);
}

void icon_line(Icon icon, const Shade& colour, std::string_view text, const TextStyle& style) {
  const float icon_size = pt(22);
  const float indent = icon_size + pt(8);
  const ImVec2 corner = ImGui::GetCursorScreenPos();
  const float wrap_width = std::max(room() - indent, 1.0F);
  const ImVec2 size = text_size(text, style, wrap_width);
  const float line_height = font(style.face, style.size)->FontSize;
  const float above = std::floor(std::max(std::max(icon_size, pt(style.row_height)) - line_height, 0.0F) / 2);
  ImGui::Dummy({indent + size.x, size.y + 2 * above});
  if (!ImGui::IsItemVisible()) return;
  draw_icon(*ImGui::GetWindowDrawList(), icon, {corner.x + icon_size / 2, corner.y + above + line_height / 2},
            icon_size, ink(colour));
  write({corner.x + indent, corner.y + above}, text, style, ink(style.colour), wrap_width);
}

void space(float height) {
  ImGui::SetCursorPosY(ImGui::GetCursorPosY() + pt(height));
}

void separator() {
  const ImVec2 left = ImGui::GetCursorScreenPos();
  ImGui::Dummy({room(), 1});
  ImGui::GetWindowDrawList()->AddRectFilled(left, {left.x + ImGui::GetItemRectSize().x, left.y + 1},
                                            ink(palette::SEPARATOR));
}

void vertical_separator() {
  const ImVec2 top = ImGui::GetCursorScreenPos();
  const float height = font(Face::regular, 15)->FontSize;
  ImGui::Dummy({1, height});
  ImGui::GetWindowDrawList()->AddRectFilled(top, {top.x + 1, top.y + height}, ink(palette::SEPARATOR));
}

void spinner() {
  const float size = pt(20);
  const ImVec2 corner = ImGui::GetCursorScreenPos();
  const ImVec2 centre{corner.x + size / 2, corner.y + size / 2};
  const bool turns = drawing_top_layer();  // below a dialog it would cost whole pictures for minutes
  const auto start = turns ? static_cast<float>(std::fmod(ImGui::GetTime() * 5, 2 * std::numbers::pi)) : 0;
  ImGui::Dummy({size, size});
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.PathArcTo(centre, size * 0.4F, start, start + 4.4F);
  canvas.PathStroke(ink(palette::STRONG), ImDrawFlags_None, pt(2));
  if (turns) redraw_within(std::chrono::milliseconds(40));
}

void tooltip(std::string_view text) {
  if (!ImGui::IsItemHovered(ImGuiHoveredFlags_AllowWhenDisabled)) return;
  const float wrap_width = std::min(pt(520), ImGui::GetIO().DisplaySize.x * 0.8F);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {pt(12), pt(9)});
  ImGui::BeginTooltip();
  const TextStyle style;
  ImGui::Dummy(text_size(text, style, wrap_width));
  write(ImGui::GetItemRectMin(), text, style, ink(style.colour), wrap_width);
  ImGui::EndTooltip();
  ImGui::PopStyleVar();
}

void next_in_row(float gap, float width) {
  const ImGuiWindow* window = ImGui::GetCurrentWindowRead();
  const float end_of_last = window->DC.CursorPosPrevLine.x + pt(gap);
  if (end_of_last + width <= window->ContentRegionRect.Max.x) ImGui::SameLine(0, pt(gap));
}

void focus_ring(ImVec2 corner, ImVec2 opposite, float radius) {
  const float gap = pt(3);
  ImGui::GetWindowDrawList()->AddRect({corner.x - gap, corner.y - gap}, {opposite.x + gap, opposite.y + gap},
                                      ink(palette::FOCUS), pt(radius) + gap, 0, pt(3));
}

void draw_shadow(ImVec2 corner, ImVec2 opposite) {
  constexpr int LAYERS = 12;
  const ImU32 layer = faded(ink(palette::WINDOW_SHADOW), 1.6F / LAYERS);
  const ImVec2 offset{pt(4), pt(14)};
  for (int i = 0; i < LAYERS; ++i) {
    const float spread = pt(2.2F) * static_cast<float>(i) - pt(6);
    ImGui::GetWindowDrawList()->AddRectFilled(
        {corner.x + offset.x - spread, corner.y + offset.y - spread},
        {opposite.x + offset.x + spread, opposite.y + offset.y + spread}, layer,
        pt(8) + std::max(spread, 0.0F));
  }
}

Pressable clickable(int id, ImVec2 size) {
  ImGui::PushID(id);
  const bool pressed = ImGui::InvisibleButton("", size);
  ImGui::PopID();
  return {ImGui::GetCurrentWindowRead()->GetID(id),
          ImGui::GetItemRectMin(),
          ImGui::GetItemRectMax(),
          pressed,
          ImGui::IsItemHovered(),
          ImGui::IsItemActive()};
}

Pressable pressable(int id, ImVec2 size, float radius) {
  Pressable place = clickable(id, size);
  if (!offer_focus(place.id) || !hands().keys_count) return place;
  focus_ring(place.corner, place.opposite, radius);
  place.pressed |= take_key(Key::enter) || take_key(Key::space);
  return place;
}

bool button(int id, std::string_view label, const ButtonStyle& style) {
  const TextStyle letters{.size = style.text_size, .face = Face::bold};
  const ImVec2 label_size = text_size(label, letters);
  const ImVec2 size{style.width > 0 ? style.width : label_size.x + pt(32), pt(style.height)};
  const bool is_strong = style.enabled && (!style.agrees || hands().clicks_count);
  ImGui::BeginDisabled(!is_strong);
  const Pressable place = pressable(id, size, style.radius);
  ImGui::EndDisabled();

  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  const float strength = is_strong ? 1.0F : 0.4F;
  canvas.AddRectFilled(place.corner, place.opposite, faded(ink(style.fill), strength), pt(style.radius));
  if (is_strong && (place.hovered || place.held)) {
    const ImU32 sheen = place.held ? IM_COL32(0, 0, 0, 45) : IM_COL32(255, 255, 255, 30);
    canvas.AddRectFilled(place.corner, place.opposite, sheen, pt(style.radius));
  }
  const ImVec2 start{std::floor((place.corner.x + place.opposite.x - label_size.x) / 2),
                     std::floor((place.corner.y + place.opposite.y - label_size.y) / 2)};
  write(start, label, letters, faded(ink(style.label), is_strong ? 1.0F : 0.85F));
  return place.pressed && style.enabled;
}

void check_box(int id, std::string_view label, bool& checked, const TextStyle& style) {
  const float wrap_width = std::max(room() - pt(30), 1.0F);
  const ImVec2 label_size = text_size(label, style, wrap_width);
  const Pressable place =
      pressable(id, {pt(30) + label_size.x, std::max({label_size.y, pt(24), pt(style.row_height)})}, 4);
  if (place.pressed) checked = !checked;
  const float middle = std::floor((place.corner.y + place.opposite.y) / 2);
  const ImVec2 corner{place.corner.x, middle - pt(9)}, opposite{place.corner.x + pt(18), middle + pt(9)};
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.AddRectFilled(corner, opposite, ink(checked ? palette::ACCEPT : palette::FIELD), pt(4));
  if (!checked || place.hovered)
    canvas.AddRect(corner, opposite, ink(palette::CONTROL_STROKE_HOVERED), pt(4));
  if (checked) {
    const ImVec2 tick[] = {
        {corner.x + pt(4), middle}, {corner.x + pt(8), middle + pt(4)}, {opposite.x - pt(4), middle - pt(5)}};
    canvas.AddPolyline(tick, 3, ink(palette::WHITE), ImDrawFlags_None, pt(2));
  }
  draw_text({place.corner.x + pt(28), middle}, label, style, wrap_width);
}

bool fold(int id, std::string_view heading, bool open) {
  const TextStyle style{.colour = palette::STRONG};
  const ImVec2 label_size = text_size(heading, style);
  const Pressable place = pressable(id, {label_size.x + pt(24), label_size.y + pt(6)}, 4);
  const float middle = (place.corner.y + place.opposite.y) / 2;
  const float reach = pt(4.5F);
  const ImVec2 tip{place.corner.x + pt(8), middle};
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  if (place.hovered)
    canvas.AddRectFilled(place.corner, place.opposite, faded(ink(palette::CONTROL_HOVERED), 0.5F), pt(4));
  if (open)
    canvas.AddTriangleFilled({tip.x - reach, tip.y - reach / 2}, {tip.x + reach, tip.y - reach / 2},
                             {tip.x, tip.y + reach}, ink(style.colour));
  else
    canvas.AddTriangleFilled({tip.x - reach / 2, tip.y - reach}, {tip.x + reach, tip.y},
                             {tip.x - reach / 2, tip.y + reach}, ink(style.colour));
  draw_text({place.corner.x + pt(18), middle}, heading, style);
  return place.pressed;
}

Scroll::Scroll(int id, const ScrollStyle& style) {
  ImGuiWindowFlags flags = ImGuiWindowFlags_None;
  if (style.bar) flags = *style.bar ? ImGuiWindowFlags_AlwaysVerticalScrollbar : ImGuiWindowFlags_NoScrollbar;
  ImGui::BeginChild(ImGui::GetCurrentWindow()->GetID(id), {0, style.height}, false, flags);
  const float page = 0.8F * ImGui::GetWindowHeight();
  if (take_key(Key::page_up)) ImGui::SetScrollY(ImGui::GetScrollY() - page);
  if (take_key(Key::page_down)) ImGui::SetScrollY(ImGui::GetScrollY() + page);
}

Scroll::~Scroll() {
  ImGui::EndChild();
}

Spacing::Spacing(float gap) {
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {ImGui::GetStyle().ItemSpacing.x, pt(gap)});
}

Spacing::~Spacing() {
  ImGui::PopStyleVar();
}

Card::Card(const CardStyle& style)
    : style_(style), corner_(ImGui::GetCursorScreenPos()), layers_(std::make_unique<ImDrawListSplitter>()) {
  ImGuiWindow* window = ImGui::GetCurrentWindow();
  right_ = window->ContentRegionRect.Max.x;
  layers_->Split(window->DrawList, 2);
  layers_->SetCurrentChannel(window->DrawList, 1);
  const float margin = pt(style_.margin);
  ImGui::SetCursorScreenPos({corner_.x + margin, corner_.y + margin});
  ImGui::BeginGroup();
  window->ContentRegionRect.Max.x = right_ - margin;
}

Card::~Card() {
  ImGui::EndGroup();
  ImGuiWindow* window = ImGui::GetCurrentWindow();
  window->ContentRegionRect.Max.x = right_;
  const ImVec2 opposite{right_, ImGui::GetItemRectMax().y + pt(style_.margin)};
  layers_->SetCurrentChannel(window->DrawList, 0);
  const bool in_sight = ImGui::IsRectVisible(corner_, opposite);
  if (in_sight) window->DrawList->AddRectFilled(corner_, opposite, ink(style_.fill), pt(style_.radius));
  if (in_sight && style_.stroke)
    window->DrawList->AddRect(corner_, opposite, ink(*style_.stroke), pt(style_.radius), 0,
                              std::max(pt(1), 1.0F));
  layers_->Merge(window->DrawList);
  ImGui::SetCursorScreenPos(corner_);
  ImGui::Dummy({opposite.x - corner_.x, opposite.y - corner_.y});
}

Column::Column(float left, float right) : outer_right_(ImGui::GetCurrentWindow()->ContentRegionRect.Max.x) {
  ImGui::SetCursorScreenPos({left, ImGui::GetCursorScreenPos().y});
  ImGui::BeginGroup();
  ImGui::GetCurrentWindow()->ContentRegionRect.Max.x = right;
}

Column::~Column() {
  ImGui::EndGroup();
  ImGui::GetCurrentWindow()->ContentRegionRect.Max.x = outer_right_;
}

void in_columns(std::size_t count, std::size_t columns, float gap,
                const std::function<void(std::size_t)>& draw) {
  const ImVec2 start = ImGui::GetCursorScreenPos();
  const float step = std::floor((room() + pt(gap)) / static_cast<float>(columns));
  std::vector<float> tops(columns, start.y);
  for (std::size_t i = 0; i < count; ++i) {
    const float left = start.x + static_cast<float>(i % columns) * step;
    ImGui::SetCursorScreenPos({left, tops[i % columns]});
    {
      const Column edges(left, left + step - pt(gap));
      draw(i);
    }
    tops[i % columns] = ImGui::GetItemRectMax().y + pt(gap);
  }
  ImGui::SetCursorScreenPos(start);
  ImGui::Dummy({1, std::ranges::max(tops) - pt(gap) - start.y});
}

}  // namespace vezuz_izev
