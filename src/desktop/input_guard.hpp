#pragma once

#include "desktop/approval.hpp"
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

// What keys and clicks mean. A page decides when its dialog comes, how large it is and what lies over it, and
// the person may be typing or clicking for something else just then, or out of habit. So nothing agrees
// before the hand that does it has rested with the dialog in sight. A PIN need not wait for that when the
// last one was taken for the same website and token, but it counts only when all of it was typed for its
// dialog, and a new website gets none before the person has gone to its field.
class InputGuard {
 public:
  InputGuard() { focus_.raise(); }  // nobody has given the window the keyboard yet

  // After each frame: what lies on top, and the approval if it is one. `turn` tells one approval from the
  // next. True when it is another than before.
  bool follow(Layer top, std::size_t turn, const PendingDialog* approval);

  void note_focus(bool is_here);  // it goes to another program or comes back, perhaps in the middle of a word
  bool has_focus() const { return has_focus_; }
  void note_uncovered();  // what lay over the dialog has gone: a program, or one that nobody answered
  void note_cut_pin() { cut_pin_.raise(); }  // its dialog has gone, and the rest of it may follow
  // Into a new website's dialog. It may have missed its aim, and so may the line behind it.
  void note_click_before_pin() { has_strayed_ = pin_click_.is_open(); }
  void note_text() { word_.raise(); }   // what was typed is no PIN, and more of it may follow
  void note_answer(Decision decision);  // `none`: a list was closed

  // Whenever no input waits. Only such a look proves rest: keys that piled up while the window's thread was
  // held up arrive late, but were not typed late.
  void note_rest(SteadyTime now);
  std::optional<SteadyTime> next_look() const;  // none while rest changes nothing

  // Whether they can have been meant for what lies on top. A key without a task still ends the rest.
  bool admit_key(const std::optional<Keystroke>& keystroke, const PendingDialog* approval);
  bool admit_click(const PendingDialog* approval);
  bool admit_refusal() const { return !answer_.is_open(); }

  bool takes_keys(const PendingDialog* approval) const;  // what begins now will count
  bool click_agrees(const PendingDialog* approval) const;

  // Whether the whole PIN was typed for its dialog. Else it is asked for again, after a rest.
  bool admit_pin(const ConfirmationRequest& request);

 private:
  bool key_agrees(const PendingDialog* approval) const;
  bool pin_can_begin() const;
  bool click_ends_text(const PendingDialog* approval) const;
  void end_line();

  std::pair<Layer, std::size_t> top_{Layer::main_window, 0};
  std::string last_pin_owner_;
  bool pin_is_whole_ = false;
  bool has_focus_ = false;
  bool lost_tab_ = false;     // it did not count, and who pressed it may not have noticed
  bool has_strayed_ = false;  // a click into this dialog

  using Rest = std::chrono::milliseconds;

  // Of keys. Nobody tells us of those that went elsewhere, so some doubts take longer.
  Doubt dialog_{Rest(500)};      // another one has just come
  Doubt focus_{Rest(700)};       // it is or was elsewhere, or the last PIN was for another website or token
  Doubt text_{Rest(10'000)};     // somebody writes where no PIN is wanted,
  Doubt word_{Rest(700)};        // or did when a dialog came that wants one
  Doubt cut_pin_{Rest(10'000)};  // a dialog went with half a PIN in it

  // Of clicks that agree. A page may put that button where the last one refused, or where the person clicks
  // again and again for something else. So a hand that has not moved since waits longer, or for ever.
  Doubt click_{Rest(500)};  // the dialog or the pointer has just come
  Doubt still_{Rest(2000)};
  std::optional<ImVec2> still_at_;         // none until the pointer is seen
  std::optional<Decision> answered_here_;  // by a click: who gives access has gone to that button
  Doubt pin_click_{Rest(500)};             // the dialog has just come, or what lay above it has gone

  // Of whatever refuses: it may be the second half of a double click, or one Escape too many. No touch makes
  // this one longer, so that who refuses one question after the other gets on.
  Doubt answer_{Rest(500)};
};

}  // namespace vezuz_izev
