#include "desktop/input_guard.hpp"

#include <utility>

namespace vezuz_izev {

bool InputGuard::follow(Layer top, std::size_t dialog) {
  // Nobody but the person opens the menu.
  const std::pair now_on_top(top == Layer::menu ? Layer::main_window : top, dialog);
  if (std::exchange(top_, now_on_top) == now_on_top) return false;
  keys_ = sight_ = sight_before_focus_ = {};
  return true;
}

void InputGuard::start_anew() {
  if (top_.first != Layer::main_window) keys_ = sight_ = sight_before_focus_ = {};
}

void InputGuard::window_got_focus() {
  const Pause sight = sight_;
  start_anew();
  sight_before_focus_ = sight;
}

void InputGuard::note_click() {
  if (!sight_.since) sight_ = sight_before_focus_;
  keys_.over |= sight_.over;
}

void InputGuard::note_quiet(SteadyTime now) {
  for (Pause* pause : {&keys_, &sight_}) {
    if (!pause->since) pause->since = now;
    pause->over |= now - *pause->since >= PAUSE;
  }
}

std::optional<SteadyTime> InputGuard::next_look() const {
  for (const Pause* pause : {&sight_, &keys_})
    if (!pause->over) return pause->since ? *pause->since + PAUSE : SteadyTime();
  return {};
}

bool InputGuard::admit_key() {
  if (!keys_.over) keys_ = {};
  return keys_.over;
}

}  // namespace vezuz_izev
