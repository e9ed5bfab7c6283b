#include "desktop/input_guard.hpp"

#include <algorithm>
#include <cmath>

#include "desktop/drawing.hpp"

namespace vezuz_izev {
namespace {

// Points.
constexpr float ELSEWHERE = 24;  // away; no button lies closer to the window's edge
constexpr float EDGE = 60;       // as far as a quick hand is seen first when it comes over that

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
  const ImVec2 at = ImGui::GetIO().MousePos, size = ImGui::GetIO().DisplaySize;
  if (!still_at_ && ImGui::IsMousePosValid(&at)) {
    still_at_ = at;
    // Who comes from beside the window had nothing above it in hand.
    const bool over_edge = std::min({at.x, at.y, size.x - at.x, size.y - at.y}) < pt(EDGE);
    if (over_edge && !dialog_.is_open()) pin_click_.settle();
  }
  if (ImGui::IsMousePosValid(&at) && std::hypot(at.x - still_at_->x, at.y - still_at_->y) > pt(ELSEWHERE)) {
    still_at_ = at;
    still_.settle();
    answered_here_.reset();
    // A hand that is on its way may have been sent by the page.
    if (approval && approval->request.grants_access) click_.note_touch();
  }

  // Nobody but the person opens the menu.
  const std::pair now_on_top(top == Layer::menu ? Layer::main_window : top, approval ? turn : 0);
  if (std::exchange(top_, now_on_top) == now_on_top) return false;
  for (Doubt* doubt : {&dialog_, &click_, &pin_click_}) doubt->raise();
  pin_is_whole_ = has_strayed_ = false;
  if (!approval || !approval->takes_pin) return true;
  if (pin_owner(approval->request) != last_pin_owner_) focus_.raise();
  if (text_.is_open()) text_.settle(), word_.raise();
  return true;
}

void InputGuard::note_focus(bool is_here) {
  has_focus_ = is_here;
  if (is_here) return note_uncovered();  // a click that has brought it may have settled the other doubt
  focus_.raise();
  pin_is_whole_ = false;
}

void InputGuard::note_uncovered() {
  for (Doubt* doubt : {&click_, &still_, &pin_click_}) doubt->raise();
  still_at_.reset();
}

void InputGuard::note_answer(Decision decision) {
  const bool clicked = ImGui::IsMouseReleased(ImGuiMouseButton_Left);
  if (decision != Decision::approve || clicked) answer_.raise();
  if (decision == Decision::none || !clicked) return;
  answered_here_ = decision;
  still_at_ = ImGui::GetIO().MousePos;
}

void InputGuard::note_rest(SteadyTime now) {
  for (Doubt* doubt : {&dialog_, &focus_, &text_, &word_, &cut_pin_, &click_, &still_, &pin_click_, &answer_})
    if (has_focus_ || doubt != &focus_) doubt->note_rest(now);
}

std::optional<SteadyTime> InputGuard::next_look() const {
  std::optional<SteadyTime> next;
  for (const Doubt* doubt :
       {&dialog_, &focus_, &text_, &word_, &cut_pin_, &click_, &still_, &pin_click_, &answer_})
    if (doubt->is_open() && (has_focus_ || doubt != &focus_))
      next = std::min(doubt->next_look(), next.value_or(SteadyTime::max()));
  return next;
}

bool InputGuard::admit_key(const std::optional<Keystroke>& keystroke, const PendingDialog* approval) {
  has_focus_ = true;  // also where no window manager tells of it
  for (Doubt* doubt : {&dialog_, &focus_, &text_, &word_, &cut_pin_}) doubt->note_touch();
  if (!keystroke) return false;

  const bool wants_pin = approval && approval->takes_pin, wants_yes = approval && !wants_pin;
  const bool space_opens_list = wants_yes && !approval->request.choices.empty();
  switch (touch_of(*keystroke, !focus_was_moved() && !space_opens_list)) {
    case Touch::writes:
      answer_.settle();
      if (wants_pin && approval->pin.all_is_selected()) pin_is_whole_ = pin_can_begin();
      if (wants_pin) return true;
      text_.raise();
      if (!wants_yes) return true;
      dialog_.raise();
      return_focus();
      return false;  // nobody writes to a question
    case Touch::walks: {
      // What opens on its refusal is not left by chance.
      const bool counts = key_agrees(approval) || !wants_yes || !approval->request.grants_access;
      end_line();
      lost_tab_ = !counts;
      return counts;
    }
    case Touch::presses: {
      // Behind a PIN that went nowhere there is often a second Enter.
      const bool misses_field = wants_yes && approval->request.pin_required && !focus_was_moved();
      const bool ends_text = text_.is_open() || lost_tab_;
      end_line();
      if (wants_yes && (ends_text || misses_field)) return dialog_.raise(), false;
      // A PIN that was cut is asked for again.
      return key_agrees(approval) || (wants_pin && (pin_is_whole_ || !focus_was_moved()));
    }
    case Touch::refuses:
      return admit_refusal() && (approval || key_agrees(approval));
    case Touch::edits:
      return true;
  }
}

bool InputGuard::admit_pin(const ConfirmationRequest& request) {
  has_strayed_ = false;
  if (!pin_is_whole_) return note_text(), false;
  last_pin_owner_ = pin_owner(request);
  return true;
}

bool InputGuard::admit_click(const PendingDialog* approval) {
  for (Doubt* doubt : {&click_, &still_, &pin_click_}) doubt->note_touch();
  if (answer_.is_open()) return false;
  if (click_ends_text(approval)) note_uncovered();
  if (dialog_.is_open()) return true;
  // Who clicks into a dialog that they have seen is at it.
  focus_.settle();
  end_line();
  return true;
}

bool InputGuard::click_agrees(const PendingDialog* approval) const {
  const bool grants_access = approval && approval->request.grants_access;
  return !(click_.is_open() || still_.is_open() || click_ends_text(approval) ||
           answered_here_ == Decision::refuse || (answered_here_ && grants_access));
}

bool InputGuard::takes_keys(const PendingDialog* approval) const {
  return approval && approval->takes_pin ? pin_is_whole_ || pin_can_begin() : key_agrees(approval);
}

bool InputGuard::key_agrees(const PendingDialog* approval) const {
  const bool wants_text = approval && approval->request.pin_required;  // if in another place
  return top_.first == Layer::main_window ||
         !(dialog_.is_open() || focus_.is_open() || (text_.is_open() && !wants_text));
}

bool InputGuard::pin_can_begin() const {
  return !(focus_.is_open() || word_.is_open() || cut_pin_.is_open() || has_strayed_);
}

// Who types a PIN and clicks on "agree" has not looked at a question that wants none.
bool InputGuard::click_ends_text(const PendingDialog* approval) const {
  return (text_.is_open() || cut_pin_.is_open()) && approval && !approval->request.pin_required;
}

void InputGuard::end_line() {
  for (Doubt* doubt : {&text_, &word_, &cut_pin_}) doubt->settle();
  lost_tab_ = false;
}

}  // namespace vezuz_izev
