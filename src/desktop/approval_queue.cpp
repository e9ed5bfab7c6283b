#include "desktop/approval_queue.hpp"

namespace vezuz_izev {
namespace {

std::pair<bool, std::size_t> place_in_line(const PendingDialog& dialog) {
  return {!dialog.request.asker_is_known, dialog.round};
}

}  // namespace

bool ApprovalQueue::accept(Confirm command) {
  if (command.reply.abandoned()) return false;
  std::size_t round = 0;
  const auto stand_behind_own = [&](const PendingDialog& earlier) {
    if (earlier.request.website == command.request.website) round = std::max(round, earlier.round + 1);
  };
  if (current_) stand_behind_own(*current_);
  std::ranges::for_each(pending_dialogs_, stand_behind_own);

  const std::pair wanted(!command.request.asker_is_known, round);
  const auto place = std::ranges::upper_bound(pending_dialogs_, wanted, {}, place_in_line);
  const bool is_full = size() >= MOST_DIALOGS;
  if (is_full && place == pending_dialogs_.end()) return false;
  pending_dialogs_.insert(place, make_pending_dialog(std::move(command)))->round = round;
  if (is_full) pending_dialogs_.pop_back();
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
