#include "desktop/input_guard.hpp"

#include <algorithm>
#include <cmath>

#include "desktop/drawing.hpp"

namespace vezuz_izev {

void Doubt::note_rest(SteadyTime now) {
  if (!since_) since_ = now;
  if (now - *since_ >= rest_) settle();
}

bool InputGuard::follow(Layer top, std::size_t dialog_number, const std::string& pin_owner) {
  constexpr float ELSEWHERE = 40;
  const ImVec2 at = ImGui::GetIO().MousePos;
  if (refused_at_ && ImGui::IsMousePosValid(&at) &&
      std::hypot(at.x - refused_at_->x, at.y - refused_at_->y) > pt(ELSEWHERE))
    refused_at_.reset();

  // Nobody but the person opens the menu.
  const std::pair now_on_top(top == Layer::menu ? Layer::main_window : top, dialog_number);
  if (std::exchange(top_, now_on_top) == now_on_top) return false;
  dialog.raise();
  pointer.raise();
  pin_is_whole_ = false;
  wants_pin_ = !pin_owner.empty();
  if (!wants_pin_) return true;
  if (std::exchange(last_pin_owner_, pin_owner) != pin_owner) focus.raise();
  if (text.is_open()) text.settle(), word.raise();
  return true;
}

void InputGuard::note_focus(bool is_here) {
  has_focus_ = is_here;
  if (is_here) return;  // a click that has brought it may have settled the doubt already
  focus.raise();
  pin_is_whole_ = false;
}

void InputGuard::note_rest(SteadyTime now) {
  for (Doubt* doubt : {&dialog, &focus, &text, &word, &cut_pin, &pointer, &answer})
    if (has_focus_ || doubt != &focus) doubt->note_rest(now);
}

std::optional<SteadyTime> InputGuard::next_look() const {
  std::optional<SteadyTime> next;
  for (const Doubt* doubt : {&dialog, &focus, &text, &word, &cut_pin, &pointer, &answer})
    if (doubt->is_open() && (has_focus_ || doubt != &focus))
      next = std::min(doubt->next_look(), next.value_or(SteadyTime::max()));
  return next;
}

void InputGuard::note_key() {
  has_focus_ = true;  // also where no window manager tells of it
  for (Doubt* doubt : {&dialog, &focus, &text, &word, &cut_pin}) doubt->note_touch();
}

void InputGuard::note_pin_key(bool first) {
  if (first) pin_is_whole_ = pin_can_begin();
  answer.settle();
}

void InputGuard::end_line() {
  for (Doubt* doubt : {&text, &word, &cut_pin}) doubt->settle();
}

bool InputGuard::admit_click() {
  pointer.note_touch();
  if (answer.is_open()) return false;
  if (dialog.is_open()) return true;
  // Who clicks into a dialog that they have seen is at it.
  focus.settle();
  end_line();
  return true;
}

bool InputGuard::key_agrees() const {
  return top_.first == Layer::main_window || !(dialog.is_open() || focus.is_open() || text.is_open());
}

bool InputGuard::takes_keys() const {
  return wants_pin_ ? pin_is_whole_ || pin_can_begin() : key_agrees();
}

bool InputGuard::pin_can_begin() const {
  return !(focus.is_open() || word.is_open() || cut_pin.is_open());
}

}  // namespace vezuz_izev
