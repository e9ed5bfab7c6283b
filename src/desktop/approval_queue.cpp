#include "desktop/approval_queue.hpp"

namespace vezuz_izev {
namespace {

// How long a person needs at least to see that the dialog is another one.
constexpr auto STRAY_INPUT = std::chrono::milliseconds(500);

}  // namespace

bool ApprovalQueue::accept(Confirm command) {
  if (size() >= MOST_DIALOGS || command.reply.abandoned()) return false;
  pending_dialogs_.push_back(make_pending_dialog(std::move(command)));
  if (!current_) show_next();
  return true;
}

void ApprovalQueue::dismiss_confirmation_by_id(const std::string& id) {
  if (current_ && current_->request.id == id) {
    finish_current_confirmation(false);
    ended_by_itself();
    return;
  }
  std::erase_if(pending_dialogs_, [&id](PendingDialog& dialog) {
    return dialog.request.id == id && (dialog.reply.send({}), true);
  });
}

void ApprovalQueue::drop_abandoned() {
  std::erase_if(pending_dialogs_, [](const PendingDialog& dialog) { return dialog.reply.abandoned(); });
  if (current_ && current_->reply.abandoned()) {
    show_next();
    ended_by_itself();
  }
}

void ApprovalQueue::finish_current_confirmation(bool approved) {
  if (!current_) return;
  const bool delivered = current_->reply.send(make_answer(*current_, approved));
  show_next();
  if (!delivered) ended_by_itself();
}

void ApprovalQueue::refuse_all() {
  while (current_) finish_current_confirmation(false);
}

void ApprovalQueue::press(DialogKey key) {
  if (!current_ || ignores_keys()) return;
  decide(press_key(*current_, key));
}

void ApprovalQueue::decide(Decision decision) {
  if (!current_ || decision == Decision::none) return;
  // Without a PIN one stray Enter or the second half of a double click would be a whole approval.
  const bool seen = current_->request.pin_required || clock_() >= shown_at_ + STRAY_INPUT;
  if (decision == Decision::approve && !seen) return;
  finish_current_confirmation(decision == Decision::approve);
}

void ApprovalQueue::type(std::string_view text) {
  if (!current_ || !current_->request.pin_required || ignores_keys()) return;
  current_->focus = ApprovalControl::pin;
  current_->pin.type(text);
}

void ApprovalQueue::edit(EditKey key, bool select, bool whole_side) {
  if (!current_ || !current_->request.pin_required || ignores_keys()) return;
  current_->focus = ApprovalControl::pin;
  current_->pin.press(key, select, whole_side);
}

void ApprovalQueue::show_next() {
  current_.reset();
  if (pending_dialogs_.empty()) return;
  current_ = std::move(pending_dialogs_.front());
  pending_dialogs_.pop_front();
  shown_at_ = clock_();
}

void ApprovalQueue::ended_by_itself() {
  keys_count_from_ = clock_() + STRAY_INPUT;
}

}  // namespace vezuz_izev
