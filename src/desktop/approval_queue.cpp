#include "desktop/approval_queue.hpp"

namespace vezuz_izev {

bool ApprovalQueue::accept(Confirm command) {
  if (command.reply.abandoned()) return false;
  const auto is_known = [](const PendingDialog& dialog) { return dialog.request.asker_is_known; };
  const bool before_strangers = command.request.asker_is_known;
  if (size() >= MOST_DIALOGS) {
    if (!before_strangers || pending_dialogs_.empty() || is_known(pending_dialogs_.back())) return false;
    pending_dialogs_.pop_back();
  }
  const auto place =
      before_strangers ? std::ranges::find_if_not(pending_dialogs_, is_known) : pending_dialogs_.end();
  pending_dialogs_.insert(place, make_pending_dialog(std::move(command)));
  if (!current_) show_next();
  return true;
}

void ApprovalQueue::dismiss_confirmation_by_id(const std::string& id) {
  if (current_ && current_->request.id == id) return finish_current_confirmation(false);
  std::erase_if(pending_dialogs_, [&id](PendingDialog& dialog) {
    return dialog.request.id == id && (dialog.reply.send({}), true);
  });
}

void ApprovalQueue::drop_abandoned() {
  std::erase_if(pending_dialogs_, [](const PendingDialog& dialog) { return dialog.reply.abandoned(); });
  if (current_ && current_->reply.abandoned()) show_next();
}

void ApprovalQueue::finish_current_confirmation(bool approved) {
  if (!current_) return;
  current_->reply.send(make_answer(*current_, approved));
  show_next();
}

void ApprovalQueue::refuse_all() {
  while (current_) finish_current_confirmation(false);
}

void ApprovalQueue::decide(Decision decision) {
  if (decision != Decision::none) finish_current_confirmation(decision == Decision::approve);
}

void ApprovalQueue::show_next() {
  ++turn_;
  current_.reset();
  if (pending_dialogs_.empty()) return;
  current_ = std::move(pending_dialogs_.front());
  pending_dialogs_.pop_front();
}

}  // namespace vezuz_izev
