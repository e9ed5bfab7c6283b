#pragma once

#include "desktop/desktop.hpp"

namespace vezuz_izev {

enum class TrayCommand : std::uint8_t { show_window, hide_window, quit };

// The icon in the desktop's tray and its menu. Lives on the thread that owns GTK's main context, which also
// calls `on_command`.
class Tray {
 public:
  static Result<std::unique_ptr<Tray>> install(const RgbaImage& icon,
                                               std::function<void(TrayCommand)> on_command);
  virtual ~Tray() = default;

  // Whether the desktop shows the icon somewhere. Asks it each time, since a tray comes and goes.
  virtual bool is_in_sight() const = 0;
  virtual void set_status(const std::string& status) = 0;
  virtual void set_window_visible(bool visible) = 0;  // enables the entry that would change it
};

}  // namespace vezuz_izev
