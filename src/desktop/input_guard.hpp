#pragma once

#include <optional>

#include "desktop/focus.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

// A page decides when its dialog comes, and the person may be typing or clicking for something else just
// then. What agrees to something counts only once the dialog has been in sight for a moment. What is typed
// for a PIN is never dropped, but the PIN counts only when its first character can have been meant for it.
class InputGuard {
 public:
  static constexpr std::chrono::milliseconds PAUSE{500};

  // Who types for another program rests longer at times, and nobody tells us of those keys.
  static constexpr std::chrono::milliseconds CALM{800};

  // After each frame; `dialog` tells one dialog of a layer from the next. True when it is another than
  // before.
  bool follow(Layer top, std::size_t dialog);

  // The window came to the front, or somebody writes where nothing can be written. A dialog is then taken for
  // a new one.
  void start_anew();
  void window_got_focus();

  // Whenever no input waits. Only such a look proves quiet: keys that piled up while the window's thread was
  // held up arrive late, but were not typed late.
  void note_quiet(SteadyTime now);
  std::optional<SteadyTime> next_look() const;  // none while nothing is held back

  // After a refusal or a click, the second half of a double click and one Escape too many belong to it.
  void note_answer(bool repeatable);
  bool admit_escape() const { return answer_.over; }
  // One on what had been in sight before the window got the focus is meant, and so is what is typed after it.
  bool admit_click();

  bool admit_key();  // one that is turned away begins the pause anew
  bool keys_count() const { return sight_.over && (hand_.over || top_.first == Layer::main_window); }
  bool top_has_been_seen() const { return sight_.over; }

  // Typing goes on until Enter or a click ends it. No pause does: hands rest in the middle of a PIN.
  void note_pin_key(bool first);
  void note_other_text() { typing_ = Typing::elsewhere; }
  bool end_typing();  // true when it was meant for something else
  bool pin_is_whole() const { return typing_ == Typing::whole_pin; }

 private:
  struct Pause {
    std::chrono::milliseconds length = PAUSE;
    bool over = true;
    std::optional<SteadyTime> since = {};

    void begin() { over = false, since.reset(); }
  };
  enum class Typing { nothing, elsewhere, whole_pin, cut_pin };

  std::pair<Layer, std::size_t> top_{Layer::main_window, 0};
  Pause sight_;  // of what lies on top
  bool seen_before_focus_ = true;
  Pause hand_{.length = CALM};  // since it may have typed for another program
  Pause answer_;                // since one that may be repeated by mistake
  Typing typing_ = Typing::nothing;
};

}  // namespace vezuz_izev
