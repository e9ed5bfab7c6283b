#pragma once

#include "desktop/appearance.hpp"

namespace vezuz_izev {

enum class MenuAction : std::uint8_t {
  automatic,
  light,
  dark,
  open_pairing_form,
  hide_window,
  quit,
  copy_module_path
};

std::optional<Appearance> appearance_of(MenuAction action);

// Draws the menu's content and reports the entry that was pressed.
std::optional<MenuAction> settings_menu(Appearance appearance, const std::string& machine_name);

}  // namespace vezuz_izev
