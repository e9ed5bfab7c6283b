#pragma once

#include "desktop/desktop_app.hpp"
#include "desktop/settings_menu.hpp"

namespace vezuz_izev {

// What was pressed in the main window. The frame acts on it.
struct MainWindowActions {
  std::optional<MenuAction> menu;
  std::optional<MainTab> tab;
  std::optional<std::string> cancel_request;    // its identifier
  std::optional<std::string> disconnect_share;  // its key
  bool update = false;
  bool force_stop = false;
};
MainWindowActions draw_main_window(const DesktopApp& app);

}  // namespace vezuz_izev
