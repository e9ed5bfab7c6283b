#pragma once

#include <vector>

// The person's screens, which come and go while the window is open, and where on them it can be seen whole.
// All in the window's own units.
namespace vezuz_izev {

struct Size {
  int width = 0, height = 0;
  bool operator==(const Size&) const = default;
};

struct Area {
  int x = 0, y = 0;
  Size size;
  bool operator==(const Area&) const = default;
};

struct Screens {
  // How much larger than at 96 dots per inch the desktop wants texts. Under Wayland a screen's own scale is
  // not in it: the compositor applies that, or the window's pixels are denser.
  float scale = 1;
  std::vector<Area> rooms;  // for a window below its title bar, between the panels; the main screen's first
  bool operator==(const Screens&) const = default;
};

Screens look_at_screens();

// The one that people meet first, on the main screen.
Size first_size(const Screens& screens);

// One that each of the screens has room for.
Size smallest_size(const Screens& screens);

// Keeps a window in sight. The size that the person gave it comes back where there is room for it again.
class WindowPlace {
 public:
  explicit WindowPlace(Screens screens) : screens_(std::move(screens)) {}

  const Screens& screens() const { return screens_; }

  // Where the window goes that is there now: whole on the screen that shows most of it.
  Area follow(const Area& window, Screens screens);

 private:
  Screens screens_;
  Size given_;   // by the last change of the screens
  Size chosen_;  // by the person, at that scale
  float chosen_scale_ = 1;
};

}  // namespace vezuz_izev
