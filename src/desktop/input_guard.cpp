#include "desktop/input_guard.hpp"

#include <algorithm>
#include <utility>

namespace vezuz_izev {

bool InputGuard::follow(Layer top, std::size_t dialog) {
  // Nobody but the person opens the menu.
  const std::pair now_on_top(top == Layer::menu ? Layer::main_window : top, dialog);
  if (std::exchange(top_, now_on_top) == now_on_top) return false;
  sight_.begin();
  seen_before_focus_ = false;
  if (typing_ != Typing::nothing) typing_ = Typing::elsewhere;
  return true;
}

void InputGuard::start_anew() {
  if (top_.first == Layer::main_window) return;
  sight_.begin();
  seen_before_focus_ = false;
}

void InputGuard::window_got_focus() {
  const bool seen = sight_.over;
  start_anew();
  seen_before_focus_ = seen;
  hand_.begin();
  if (typing_ == Typing::elsewhere) typing_ = Typing::nothing;  // which was in this window, some time ago
}

void InputGuard::note_quiet(SteadyTime now) {
  for (Pause* pause : {&sight_, &hand_, &answer_}) {
    if (!pause->since) pause->since = now;
    pause->over |= now - *pause->since >= pause->length;
  }
}

std::optional<SteadyTime> InputGuard::next_look() const {
  std::optional<SteadyTime> next;
  for (const Pause* pause : {&sight_, &hand_, &answer_}) {
    if (pause->over) continue;
    const SteadyTime end = pause->since ? *pause->since + pause->length : SteadyTime();
    next = std::min(next.value_or(end), end);
  }
  return next;
}

void InputGuard::note_answer(bool repeatable) {
  typing_ = Typing::nothing;
  if (repeatable) answer_.begin();
}

bool InputGuard::admit_click() {
  if (!answer_.over) return false;
  // That close behind the focus, it is the click that gave it.
  sight_.over |= seen_before_focus_ && !sight_.since;
  if (!sight_.over && !seen_before_focus_) return true;
  hand_.over = true;
  if (typing_ == Typing::elsewhere) typing_ = Typing::nothing;
  return true;
}

bool InputGuard::admit_key() {
  const bool counts = keys_count();
  for (Pause* pause : {&sight_, &hand_})
    if (!pause->over) pause->begin();
  return counts;
}

void InputGuard::note_pin_key(bool first) {
  const bool goes_on = first ? typing_ != Typing::elsewhere : typing_ == Typing::whole_pin;
  typing_ = goes_on && hand_.over ? Typing::whole_pin : Typing::cut_pin;
  sight_.over |= pin_is_whole();
}

bool InputGuard::end_typing() {
  return std::exchange(typing_, Typing::nothing) == Typing::elsewhere;
}

}  // namespace vezuz_izev
