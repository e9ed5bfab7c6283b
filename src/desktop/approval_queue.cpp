#include "desktop/approval_queue.hpp"

#include <algorithm>

namespace vezuz_izev {

void ApprovalQueue::accept(Confirm command) {
  if (command.reply.abandoned()) return;
  const std::size_t place = place_in_line(command.request);
  const auto next = std::ranges::upper_bound(pending_dialogs_, place, {}, &PendingDialog::place_in_line);
  if (size() >= MOST_DIALOGS && next == pending_dialogs_.end()) return;
  pending_dialogs_.insert(next, make_pending_dialog(std::move(command)))->place_in_line = place;
  if (size() > MOST_DIALOGS) pending_dialogs_.pop_back();
}

void ApprovalQueue::dismiss_confirmation_by_id(const std::string& id) {
  if (current_ && current_->request.id == id) {
    current_->reply.send({});
    end_current();
  }
  std::erase_if(pending_dialogs_, [&id](PendingDialog& dialog) {
    return dialog.request.id == id && (dialog.reply.send({}), true);
  });
}

void ApprovalQueue::drop_abandoned() {
  std::erase_if(pending_dialogs_, [](const PendingDialog& dialog) { return dialog.reply.abandoned(); });
  if (current_ && current_->reply.abandoned()) end_current();
}

void ApprovalQueue::finish_current_confirmation(bool approved) {
  if (!current_) return;
  if (!current_->request.asker_is_known)
    strangers_time_ = clock_() + (approved ? std::chrono::seconds(0) : BETWEEN_STRANGERS);
  // What else a new website has asked for meanwhile is no first contact any more. The author of a share's
  // link writes its website.
  if (approved && current_->request.grants_access &&
      current_->request.kind != ConfirmationKind::remote_pairing)
    for (PendingDialog& dialog : pending_dialogs_)
      if (dialog.request.pin_required && dialog.request.website == current_->request.website)
        dialog.takes_pin = true, dialog.request.grants_access = false;
  // Strangers that came while this one was on screen wait as long as any other.
  if (!approved)
    for (PendingDialog& dialog : pending_dialogs_) dialog.is_let_in = false;
  current_->reply.send(make_answer(*current_, approved));
  end_current();
}

void ApprovalQueue::refuse_all() {
  finish_current_confirmation(false);
  for (PendingDialog& dialog : std::exchange(pending_dialogs_, {}))
    dialog.reply.send(make_answer(dialog, false));
}

bool ApprovalQueue::let_in() {
  bool somebody_came = false;
  for (PendingDialog& dialog : pending_dialogs_) {
    const bool is_known = dialog.request.asker_is_known;
    if (dialog.is_let_in || (!is_known && clock_() < strangers_time_)) continue;
    if (!is_known) strangers_time_ = clock_() + BETWEEN_STRANGERS;
    dialog.is_let_in = somebody_came = true;
  }
  if (current_) return somebody_came;
  const auto next = std::ranges::find_if(pending_dialogs_, &PendingDialog::is_let_in);
  if (next == pending_dialogs_.end()) return false;
  current_ = std::move(*next);
  pending_dialogs_.erase(next);
  ++turn_;
  if (!current_->request.asker_is_known) last_strangers_.push_back(current_->request.website);
  if (last_strangers_.size() > MOST_DIALOGS) last_strangers_.pop_front();
  return true;
}

std::optional<SteadyTime> ApprovalQueue::next_time() const {
  if (pending_dialogs_.empty() || strangers_time_ <= clock_()) return std::nullopt;
  return strangers_time_;
}

// Behind all that has asked less often.
std::size_t ApprovalQueue::place_in_line(const ConfirmationRequest& request) const {
  if (request.asker_is_known) return 0;
  const auto is_of_this_website = [&](auto& dialog) { return dialog.request.website == request.website; };
  return 1 + static_cast<std::size_t>(std::ranges::count(last_strangers_, request.website) +
                                      std::ranges::count_if(pending_dialogs_, is_of_this_website));
}

void ApprovalQueue::end_current() {
  ++turn_;
  current_.reset();
}

}  // namespace vezuz_izev
