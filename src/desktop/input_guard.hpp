#pragma once

#include <optional>
#include <string>
#include <utility>

#include "desktop/focus.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

// A page decides when its dialog comes and what lies over it, and the person may be typing or clicking for
// something else just then. So nothing agrees before the hands have rested with the dialog in sight. A PIN
// need not wait for that, but it counts only when all of it was typed for its dialog.
class InputGuard {
 public:
  static constexpr std::chrono::milliseconds REST{500};

  // Who types for another program rests longer at times, and nobody tells us of those keys.
  static constexpr std::chrono::milliseconds CALM{800};

  // Until then, who has not ended a line may go on with it in a dialog that came in between.
  static constexpr std::chrono::seconds LINE_END{10};

  // After each frame. `dialog` tells one dialog of a layer from the next, and `pin_owner` whose PIN it wants,
  // if any. True when another one is on top than before.
  bool follow(Layer top, std::size_t dialog, const std::string& pin_owner);

  // The window got the focus or came to the front.
  void hands_come_from_elsewhere();

  // What lay over the window has gone, perhaps just before a hand that was on its way there.
  void uncover();

  // Whenever no input waits. Only such a look proves rest: keys that piled up while the window's thread was
  // held up arrive late, but were not typed late.
  void note_rest(SteadyTime now);
  std::optional<SteadyTime> next_look() const;  // none while rest changes nothing

  // Any key or button, before what it does.
  void note_touch();

  // After a refusal or a closed list, the second half of a double click and one Escape too many belong to it.
  void note_answer() { answered_ = true; }
  bool admit_escape() const { return !answered_; }
  bool admit_click();

  // What is written elsewhere than in a PIN's field, or was cut off there.
  void note_line();
  bool end_line() { return std::exchange(line_is_open_, false); }
  // `first`: nothing else will stand in the field.
  void note_pin_key(bool first);

  void start_anew();  // the dialog is taken for one that has just come

  bool touch_counts() const { return touch_counts_ || pin_is_whole_; }
  bool can_agree() const { return wants_pin_ ? pin_is_whole_ : touch_counts_; }
  bool takes_keys() const;  // what begins now will count

 private:
  std::pair<Layer, std::size_t> top_{Layer::main_window, 0};
  bool wants_pin_ = false;
  std::string last_pin_owner_;

  std::optional<SteadyTime> rests_since_;
  bool in_sight_ = true;      // the hands have rested since the dialog and the focus came
  bool was_in_sight_ = true;  // the same, perhaps before the focus came
  bool hand_is_here_ = true;  // it types for no other program, and for no other token
  bool touch_counts_ = true;  // the last one came when the dialog was in sight
  bool answered_ = false;
  bool line_is_open_ = false;
  bool pin_is_whole_ = false;
};

}  // namespace vezuz_izev
