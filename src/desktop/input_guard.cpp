#include "desktop/input_guard.hpp"

#include <algorithm>
#include <cmath>

#include "desktop/drawing.hpp"

namespace vezuz_izev {
namespace {

constexpr float ELSEWHERE = 24;  // points away; no button lies closer to the window's edge

// So far inside the window, in points, a quick hand from beside it may first be seen. No button that agrees
// has its middle closer to the sides or the top.
constexpr float BESIDE = 100;

bool comes_from_beside(ImVec2 first_seen) {
  const ImVec2 window = ImGui::GetIO().DisplaySize;
  return std::min({first_seen.x, window.x - first_seen.x, first_seen.y}) < pt(BESIDE) ||
         window.y - first_seen.y < pt(ELSEWHERE);
}

bool gives_access(const PendingDialog* approval) {
  return approval && approval->request.grants_access;
}

enum class Touch { writes, walks, presses, refuses, edits };

Touch touch_of(const Keystroke& keystroke, bool space_writes) {
  if (std::holds_alternative<SecretText>(keystroke)) return Touch::writes;
  if (!std::holds_alternative<Key>(keystroke)) return Touch::edits;
  switch (std::get<Key>(keystroke)) {
    case Key::space:
      return space_writes ? Touch::writes : Touch::presses;
    case Key::enter:
      return Touch::presses;
    case Key::escape:
      return Touch::refuses;
    case Key::next_control:
    case Key::previous_control:
      return Touch::walks;
    default:
      return Touch::edits;
  }
}

}  // namespace

void Doubt::note_rest(SteadyTime now) {
  if (!since_) since_ = now;
  if (now - *since_ >= rest_) settle();
}

bool InputGuard::follow(Layer top, std::size_t turn, const PendingDialog* approval) {
  note_pointer(ImGui::GetIO().MousePos);

  // Nobody but the person opens the menu.
  const std::pair now_on_top(top == Layer::menu ? Layer::main_window : top, approval ? turn : 0);
  const auto before = std::exchange(top_, now_on_top);
  if (before == now_on_top) return false;
  const bool form_was_closed = top_.first == Layer::main_window && before.first != Layer::approval;
  if (!form_was_closed) arrival_.raise();
  note_uncovered();
  const bool is_next_pin = approval && pin_owner(approval->request) == last_pin_owner_ && !text_.is_open();
  if (approval && approval->takes_pin && !is_next_pin) keys_.raise();
  pin_is_whole_ = false;
  return true;
}

void InputGuard::note_focus(bool is_here) {
  if (std::exchange(has_focus_, is_here) == is_here) return;
  (is_here ? presses_ : keys_).raise();
  pin_is_whole_ = false;
}

void InputGuard::note_pointer(ImVec2 at) {
  if (!ImGui::IsMousePosValid(&at)) return;
  if (!still_at_) {
    still_at_ = at;
    if (comes_from_beside(at)) uncovered_.settle();
  }
  if (std::hypot(at.x - still_at_->x, at.y - still_at_->y) > pt(ELSEWHERE)) still_.settle();
}

void InputGuard::note_uncovered() {
  for (Doubt* doubt : {&still_, &uncovered_}) doubt->raise();
  still_at_.reset();
}

void InputGuard::note_text() {
  for (Doubt* doubt : {&text_, &keys_}) doubt->raise();
}

void InputGuard::note_rest(SteadyTime now) {
  for (Doubt* doubt : {&arrival_, &still_, &text_, &keys_, &presses_, &uncovered_})
    if (has_focus_ || doubt != &keys_) doubt->note_rest(now);
}

std::optional<SteadyTime> InputGuard::next_look() const {
  std::optional<SteadyTime> next;
  for (const Doubt* doubt : {&arrival_, &still_, &text_, &keys_, &presses_, &uncovered_})
    if (doubt->is_open() && (has_focus_ || doubt != &keys_))
      next = std::min(doubt->next_look(), next.value_or(SteadyTime::max()));
  return next;
}

bool InputGuard::admit_key(const std::optional<Keystroke>& keystroke, const PendingDialog* approval) {
  const bool takes_pin = approval && approval->takes_pin, takes_no_pin = approval && !takes_pin;
  note_focus(true);  // also where no window manager tells of it
  if (arrival_.is_open() && takes_no_pin) presses_.raise();
  for (Doubt* doubt : {&keys_, &presses_}) doubt->note_touch();
  if (!keystroke) return false;

  const bool space_opens_list = takes_no_pin && !approval->request.choices.empty();
  switch (touch_of(*keystroke, !focus_was_moved() && !space_opens_list)) {
    case Touch::writes:
      if (takes_pin && approval->pin.all_is_selected()) pin_is_whole_ = !keys_.is_open();
      if (takes_pin) return true;
      text_.raise();
      if (takes_no_pin) return_focus();
      return !takes_no_pin;
    case Touch::walks:  // what opens on its refusal is not left by chance
      return key_agrees(approval) || !takes_no_pin || !gives_access(approval);
    case Touch::presses: {
      // Behind a PIN that went nowhere there is often a second Enter.
      const bool misses_field = takes_no_pin && approval->request.pin_required && !focus_was_moved();
      const bool counts = key_agrees(approval) || (takes_pin && (pin_is_whole_ || !focus_was_moved()));
      if (ends_text(approval)) keys_.raise();
      text_.settle();
      return counts && !misses_field;
    }
    case Touch::refuses: {
      const bool counts = admit_refusal();
      if (counts && approval && approval->choice_before_list) arrival_.raise();
      return counts;
    }
    case Touch::edits:
      return true;
  }
}

bool InputGuard::admit_click(const PendingDialog* approval) {
  note_focus(true);
  if (arrival_.is_open()) return presses_.raise(), false;
  for (Doubt* doubt : {&presses_, &uncovered_}) doubt->note_touch();
  // Who goes to a dialog and clicks into it is at it.
  if (!still_.is_open()) keys_.settle();
  if (ends_text(approval) && gives_access(approval)) {
    presses_.raise();
    // Whoever made the link named the portal in it, so the hand has to leave the button first.
    if (approval->request.kind == ConfirmationKind::remote_pairing) note_uncovered();
  }
  text_.settle();
  if (approval && approval->choice_before_list) arrival_.raise();
  return true;
}

bool InputGuard::admit_pin(const ConfirmationRequest& request) {
  if (!pin_is_whole_) return note_text(), false;
  last_pin_owner_ = pin_owner(request);
  return true;
}

bool InputGuard::click_agrees(const PendingDialog* approval) const {
  return !(arrival_.is_open() || presses_.is_open() ||
           (gives_access(approval) && (still_.is_open() || uncovered_.is_open() || ends_text(approval))));
}

bool InputGuard::takes_keys(const PendingDialog* approval) const {
  return approval && approval->takes_pin ? pin_is_whole_ || !keys_.is_open() : key_agrees(approval);
}

bool InputGuard::key_agrees(const PendingDialog* approval) const {
  return top_.first == Layer::main_window ||
         !(arrival_.is_open() || keys_.is_open() || presses_.is_open() || ends_text(approval));
}

bool InputGuard::ends_text(const PendingDialog* approval) const {
  return text_.is_open() && approval && !approval->request.pin_required;
}

}  // namespace vezuz_izev
