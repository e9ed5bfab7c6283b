#pragma once

#include <optional>
#include <vector>

#include "foundation/time.hpp"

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
  // The desktop tells of new screens bit by bit, and sizes the window itself shortly before and after. What
  // counts, of screens and of sizes, is what is there when nothing has changed for so long.
  static constexpr std::chrono::milliseconds REST{1000};

  explicit WindowPlace(Screens screens);

  const Screens& screens() const { return screens_; }

  // Where the window goes that has just appeared: whole on the screen that shows most of it.
  Area appear(const Area& window, const Screens& screens, SteadyTime now);

  // The same once the screens are others; a maximised window stays where it is until it is restored. To be
  // told of the window and the screens whenever either may have changed.
  std::optional<Area> follow(const Area& window, bool is_maximised, const Screens& screens, SteadyTime now);

 private:
  void note_choice(SteadyTime now);
  Area fit(const Area& window, SteadyTime now);

  Screens screens_, seen_;
  bool was_maximised_ = false;
  bool fits_ = true;            // not when the screens changed while it was maximised
  Size size_, given_;           // as it was seen last, and as it was asked for here
  SteadyTime sized_, changed_;  // when that size came, and when anything else did
  Size chosen_;                 // by the person, at that scale
  float chosen_scale_;
};

}  // namespace vezuz_izev
