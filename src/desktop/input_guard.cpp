#include "desktop/input_guard.hpp"

#include <utility>

namespace vezuz_izev {

bool InputGuard::follow(Layer top, std::size_t dialog, const std::string& pin_owner) {
  // Nobody but the person opens the menu.
  const std::pair now_on_top(top == Layer::menu ? Layer::main_window : top, dialog);
  if (std::exchange(top_, now_on_top) == now_on_top) return false;
  start_anew();
  was_in_sight_ = in_sight_;
  pin_is_whole_ = false;
  wants_pin_ = !pin_owner.empty();
  if (!wants_pin_) return true;
  const std::string last = std::exchange(last_pin_owner_, pin_owner);
  if (!last.empty() && last != pin_owner) hand_is_here_ = false;
  return true;
}

void InputGuard::start_anew() {
  in_sight_ = touch_counts_ = top_.first == Layer::main_window;  // which agrees to nothing
  rests_since_.reset();
}

void InputGuard::hands_come_from_elsewhere() {
  start_anew();
  hand_is_here_ = line_is_open_ = pin_is_whole_ = false;
}

void InputGuard::uncover() {
  start_anew();
  was_in_sight_ = in_sight_;
  hand_is_here_ = false;
}

void InputGuard::note_rest(SteadyTime now) {
  if (!rests_since_) rests_since_ = now;
  const auto rest = now - *rests_since_;
  if (rest >= REST) {
    in_sight_ = was_in_sight_ = true;
    answered_ = false;
  }
  if (rest >= CALM) hand_is_here_ = true;
  if (rest >= LINE_END) line_is_open_ = false;
}

std::optional<SteadyTime> InputGuard::next_look() const {
  const SteadyTime start = rests_since_.value_or(SteadyTime());
  if (!in_sight_ || answered_) return start + REST;
  if (!hand_is_here_) return start + CALM;
  if (line_is_open_) return start + LINE_END;
  return std::nullopt;
}

void InputGuard::note_touch() {
  touch_counts_ = in_sight_;
  rests_since_.reset();
}

bool InputGuard::admit_click() {
  note_touch();
  if (answered_) return false;
  if (was_in_sight_) {
    hand_is_here_ = true;
    line_is_open_ = false;
  }
  return true;
}

void InputGuard::note_line() {
  line_is_open_ = true;
  answered_ = false;
}

void InputGuard::note_pin_key(bool first) {
  if (first) pin_is_whole_ = hand_is_here_ && !line_is_open_;
  answered_ = false;
}

bool InputGuard::takes_keys() const {
  return wants_pin_ ? pin_is_whole_ || (hand_is_here_ && !line_is_open_) : in_sight_;
}

}  // namespace vezuz_izev
