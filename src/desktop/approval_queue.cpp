#include "desktop/approval_queue.hpp"

#include <algorithm>

namespace vezuz_izev {

void ApprovalQueue::accept(Confirm command) {
  if (command.reply.abandoned()) return;
  const auto is_known = [](const PendingDialog& dialog) { return dialog.request.asker_is_known; };
  const bool before_strangers = command.request.asker_is_known;
  if (size() >= MOST_DIALOGS) {
    if (!before_strangers || pending_dialogs_.empty() || is_known(pending_dialogs_.back())) return;
    pending_dialogs_.pop_back();
  }
  const auto place =
      before_strangers ? std::ranges::find_if_not(pending_dialogs_, is_known) : pending_dialogs_.end();
  pending_dialogs_.insert(place, make_pending_dialog(std::move(command)));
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
  const SteadyTime now = clock_();
  if (approved) {
    series_website_ = current_->request.website;
    series_end_ = now + SERIES;
  }
  if (!current_->request.asker_is_known) strangers_time_ = approved ? now : now + BETWEEN_STRANGERS;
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
    if (dialog.is_let_in || breaks_series(dialog) || (!is_known && clock_() < strangers_time_)) continue;
    if (!is_known) strangers_time_ = clock_() + BETWEEN_STRANGERS;
    dialog.is_let_in = somebody_came = true;
  }
  if (current_) return somebody_came;
  const auto next = std::ranges::find_if(pending_dialogs_, [this](const PendingDialog& dialog) {
    return dialog.is_let_in && !breaks_series(dialog);
  });
  if (next == pending_dialogs_.end()) return false;
  current_ = std::move(*next);
  pending_dialogs_.erase(next);
  ++turn_;
  return true;
}

std::optional<SteadyTime> ApprovalQueue::next_time() const {
  std::optional<SteadyTime> next;
  for (const SteadyTime time : {series_end_, strangers_time_})
    if (!pending_dialogs_.empty() && time > clock_()) next = std::min(time, next.value_or(time));
  return next;
}

// Our own questions, of no website, belong to whatever the person is doing.
bool ApprovalQueue::breaks_series(const PendingDialog& dialog) const {
  const auto& website = dialog.request.website;
  return website && website != series_website_ && clock_() < series_end_;
}

void ApprovalQueue::end_current() {
  ++turn_;
  current_.reset();
}

}  // namespace vezuz_izev
