#pragma once

#include <optional>

#include "desktop/focus.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

// A page decides when its dialog comes, and the person may be typing or clicking for something else just
// then. So after what lies on top has changed, keys count only once the keyboard has been quiet for a moment.
class InputGuard {
 public:
  static constexpr std::chrono::milliseconds PAUSE{500};

  // After each frame; `dialog` tells one dialog of a layer from the next. True when it is another than
  // before.
  bool follow(Layer top, std::size_t dialog);

  // The window came to the front, or somebody writes where nothing can be written. A dialog is then taken for
  // a new one.
  void start_anew();

  // A click that gives the window the focus comes right behind it, and was aimed at what had been seen
  // before. Whoever clicks on what has been seen types for it, too.
  void window_got_focus();
  void note_click();

  // Whenever no input waits. Only such a look proves quiet: keys that piled up while the window's thread was
  // held up arrive late, but were not typed late.
  void note_quiet(SteadyTime now);
  std::optional<SteadyTime> next_look() const;  // none while nothing is held back

  bool admit_key();  // one that is turned away begins the pause anew
  bool keys_count() const { return keys_.over; }
  bool top_has_been_seen() const { return sight_.over; }

 private:
  struct Pause {
    bool over = false;
    std::optional<SteadyTime> since;
  };

  std::pair<Layer, std::size_t> top_{Layer::main_window, 0};
  Pause keys_{.over = true};
  Pause sight_{.over = true};
  Pause sight_before_focus_;
};

}  // namespace vezuz_izev
