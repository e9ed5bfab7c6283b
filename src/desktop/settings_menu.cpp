#include "desktop/settings_menu.hpp"

#include <fmt/format.h>
#include <imgui.h>

#include <vector>

#include "desktop/drawing.hpp"

namespace vezuz_izev {
namespace {

struct MenuEntry {
  MenuAction action;
  Icon icon;
  std::string_view label;
  std::string_view hint = {};
};

struct MenuSection {
  std::string_view title;
  std::vector<MenuEntry> entries;
};

const MenuSection MENU[] = {
    {"Chế độ giao diện",
     {{MenuAction::automatic, Icon::automatic, "Tự động theo hệ điều hành"},
      {MenuAction::light, Icon::sun, "Chế độ sáng"},
      {MenuAction::dark, Icon::moon, "Chế độ tối"}}},
    {"Thao tác hệ thống",
     {{MenuAction::open_pairing_form, Icon::link, "Kết nối token từ xa"},
      {MenuAction::hide_window, Icon::window, "Ẩn cửa sổ"},
      {MenuAction::quit, Icon::power, "Thoát ứng dụng"}}},
    {"Nâng cao",
     {{MenuAction::copy_module_path, Icon::page, "Cấu hình thủ công PKCS#11",
       "Copy đường dẫn module PKCS#11 để dán vào phần mềm bên ngoài khi phần mềm đó không tự nhận cấu hình "
       "hệ thống."}}},
};

bool menu_entry(const MenuEntry& entry, bool ticked) {
  const Pressable row =
      pressable(static_cast<int>(entry.action), {ImGui::GetContentRegionAvail().x, pt(32)}, 8);
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  const auto paint_row = [&](const Shade& shade) {
    canvas.AddRectFilled(row.corner, row.opposite, ink(shade), pt(8));
  };
  if (ticked)
    paint_row(palette::MENU_TICKED);
  else if (row.held)
    paint_row(palette::CONTROL_ACTIVE);
  else if (row.hovered)
    paint_row(palette::CONTROL_HOVERED);

  const float middle = (row.corner.y + row.opposite.y) / 2;
  draw_icon(canvas, entry.icon, {row.corner.x + pt(20), middle}, pt(18), ink(palette::MENU_ICON));
  draw_text({row.corner.x + pt(45), middle}, entry.label, {.size = 15.5F, .colour = palette::MENU_TEXT});
  if (ticked) canvas.AddCircleFilled({row.opposite.x - pt(16), middle}, pt(3.2F), ink(palette::MENU_DOT));
  if (!entry.hint.empty()) tooltip(entry.hint);
  return row.pressed;
}

}  // namespace

std::optional<Appearance> appearance_of(MenuAction action) {
  switch (action) {
    case MenuAction::automatic:
      return Appearance::automatic;
    case MenuAction::light:
      return Appearance::light;
    case MenuAction::dark:
      return Appearance::dark;
    default:
      return {};
  }
}

std::optional<MenuAction> settings_menu(Appearance appearance, const std::string& machine_name) {
  std::optional<MenuAction> chosen;
  for (const MenuSection& section : MENU) {
    if (&section != MENU) {
      space(10);
      separator();
      space(7);
    }
    text(section.title, {.face = Face::bold, .colour = palette::STRONG});
    for (const MenuEntry& entry : section.entries)
      if (menu_entry(entry, appearance_of(entry.action) == appearance)) chosen = entry.action;
  }
  separator();
  text(fmt::format("Máy: {}", machine_name), {.colour = palette::SLATE});
  return chosen;
}

}  // namespace vezuz_izev
