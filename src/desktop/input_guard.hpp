#pragma once

#include "desktop/approval.hpp"
#include "desktop/focus.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

// What a hand does may still be meant for what was there before, until it has rested for a while.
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

// What keys and clicks mean. A page decides when its dialog comes, how large it is and what lies over it, and
// the person may be typing or clicking for something else just then. So each hand must rest with the dialog
// in plain sight before what it does counts. Only the next PIN of a list need not wait.
class InputGuard {
 public:
  InputGuard() { keys_.raise(); }  // nobody has given the window the keyboard yet

  // After each frame: what lies on top, and the approval if it is one. `turn` tells one approval from the
  // next. True when it is another than before.
  bool follow(Layer top, std::size_t turn, const PendingDialog* approval);

  void note_focus(bool is_here);  // it goes to another program or comes back, perhaps in the middle of a word
  bool has_focus() const { return has_focus_; }
  void note_pointer(ImVec2 at);  // each of its steps: a busy desktop draws no frame between them
  void note_uncovered();  // the pointer has come, or the program has gone that lay between it and the window
  void note_text();       // what was typed is no PIN, or its dialog has gone: more of it may follow

  // Whenever no input waits. Only such a look proves rest: keys that piled up while the window's thread was
  // held up arrive late, but were not typed late.
  void note_rest(SteadyTime now);
  std::optional<SteadyTime> next_look() const;  // none while rest changes nothing

  // Whether they can have been meant for what lies on top. A key without a task still ends the rest.
  bool admit_key(const std::optional<Keystroke>& keystroke, const PendingDialog* approval);
  bool admit_click(const PendingDialog* approval);
  bool admit_refusal() const { return !arrival_.is_open(); }

  bool takes_keys(const PendingDialog* approval) const;  // what begins now will count
  bool click_agrees(const PendingDialog* approval) const;

  // Whether the whole PIN was typed for its dialog. Else it is asked for again, after a rest.
  bool admit_pin(const ConfirmationRequest& request);

 private:
  bool key_agrees(const PendingDialog* approval) const;
  bool ends_text(const PendingDialog* approval) const;

  using Rest = std::chrono::milliseconds;
  // The first three pass by themselves; each touch makes the others begin anew.
  Doubt arrival_{Rest(500)};    // another dialog has just come: nothing counts but the next PIN of a list
  Doubt still_{Rest(2000)};     // it came under a hand that has not moved since: no click gives access
  Doubt text_{Rest(10'000)};    // somebody writes where no PIN is wanted: what ends that agrees to nothing
  Doubt keys_{Rest(700)};       // they went to another program, or another PIN is wanted than the last
  Doubt presses_{Rest(500)};    // clicks went there, or a hand did not rest while the dialog came
  Doubt uncovered_{Rest(500)};  // the hand was over something else just now: no click gives access

  std::pair<Layer, std::size_t> top_{Layer::main_window, 0};
  std::optional<ImVec2> still_at_;  // none until the pointer is seen
  bool has_focus_ = false;
  bool pin_is_whole_ = false;
  std::string last_pin_owner_;
};

}  // namespace vezuz_izev
