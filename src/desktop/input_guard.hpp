#pragma once

#include <imgui.h>

#include <optional>
#include <string>
#include <utility>

#include "desktop/focus.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

// Something has come between the hands and the dialog, so that what they do may be meant for what was there
// before. Once they have rested for a while it no longer can.
class Doubt {
 public:
  explicit Doubt(std::chrono::milliseconds rest) : rest_(rest) {}

  void raise() { is_open_ = true, since_.reset(); }
  void settle() { is_open_ = false; }
  bool is_open() const { return is_open_; }

  void note_touch() { since_.reset(); }
  void note_rest(SteadyTime now);
  SteadyTime next_look() const { return since_.value_or(SteadyTime()) + rest_; }

 private:
  std::chrono::milliseconds rest_;
  bool is_open_ = false;
  std::optional<SteadyTime> since_;
};

// A page decides when its dialog comes, how large it is and what lies over it, and the person may be typing
// or clicking for something else just then, or out of habit. So nothing agrees before the hand that does it
// has rested with the dialog in sight. A PIN need not wait for that when the last one went to the same
// website and token, but it counts only when all of it was typed for its dialog.
class InputGuard {
 public:
  // After each frame. `dialog` tells one dialog of a layer from the next, and `pin_owner` whose PIN it wants,
  // if any. True when another one is on top than before.
  bool follow(Layer top, std::size_t dialog, const std::string& pin_owner);
  void note_focus(bool is_here);  // it goes to another program or comes back, perhaps in the middle of a word

  // Whenever no input waits. Only such a look proves rest: keys that piled up while the window's thread was
  // held up arrive late, but were not typed late.
  void note_rest(SteadyTime now);
  std::optional<SteadyTime> next_look() const;  // none while rest changes nothing

  void note_key();                // before what it does
  void note_pin_key(bool first);  // `first`: nothing else will stand in the field
  void end_line();                // an Enter or a Tab does
  bool admit_click();             // false for one that belongs to the answer before

  bool key_agrees() const;
  bool click_agrees() const { return !pointer.is_open() && !refused_at_; }
  bool pin_is_whole() const { return pin_is_whole_; }
  bool takes_keys() const;  // what begins now will count

  // A page may put the button that agrees where a click has just refused.
  void note_refusing_click() { refused_at_ = ImGui::GetIO().MousePos; }

  // Doubts about keys. Nobody tells us of those that went elsewhere, so the second takes longer.
  Doubt dialog{std::chrono::milliseconds(500)};  // it has just come
  Doubt focus{
      std::chrono::milliseconds(700)};   // it is elsewhere or was, or the last PIN was for somebody else
  Doubt text{std::chrono::seconds(10)};  // somebody writes where no PIN is wanted,
  Doubt word{std::chrono::milliseconds(700)};  // and may have gone on with it where one is
  Doubt cut_pin{std::chrono::seconds(10)};     // a dialog went with half a PIN in it; the rest may follow

  // About clicks that agree: the pointer came over the window, or the dialog came under the pointer.
  Doubt pointer{std::chrono::milliseconds(500)};

  // About whatever refuses: it may be the second half of a double click, or one Escape too many. No touch
  // makes it longer, so that who refuses one question after the other gets on.
  Doubt answer{std::chrono::milliseconds(500)};

 private:
  bool pin_can_begin() const;

  std::pair<Layer, std::size_t> top_{Layer::main_window, 0};
  bool wants_pin_ = false;
  std::string last_pin_owner_;
  bool pin_is_whole_ = false;
  bool has_focus_ = true;
  std::optional<ImVec2> refused_at_;
};

}  // namespace vezuz_izev
