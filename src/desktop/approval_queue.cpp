#include "desktop/approval_queue.hpp"

#include <algorithm>

namespace vezuz_izev {
namespace {

// Whose questions belong together. The author of a share's link writes the website that it names.
const std::optional<std::string>& website_of(const ConfirmationRequest& request) {
  static const std::optional<std::string> NONE;
  if (request.kind == ConfirmationKind::remote_pairing) return NONE;
  return request.pin_follows_as ? request.pin_follows_as : request.website;
}

// A program that uses the module asks for the PIN itself, unless the token is a shared one.
bool program_has_pin(const ConfirmationRequest& request) {
  return request.kind == ConfirmationKind::pkcs11_signing && !request.pin_follows_as;
}

}  // namespace

void ApprovalQueue::accept(Confirm command) {
  if (command.reply.abandoned()) return;
  const std::size_t place = place_in_line(command.request);
  // Before its texts, which may be long, are made displayable.
  if (size() >= MOST_DIALOGS && place >= pending_dialogs_.back().place_in_line) return;
  PendingDialog dialog = make_pending_dialog(std::move(command));
  dialog.place_in_line = place;
  put_in_line(std::move(dialog));
  if (size() > MOST_DIALOGS) pending_dialogs_.pop_back();
}

void ApprovalQueue::put_in_line(PendingDialog dialog) {
  const auto next =
      std::ranges::upper_bound(pending_dialogs_, dialog.place_in_line, {}, &PendingDialog::place_in_line);
  pending_dialogs_.insert(next, std::move(dialog));
}

void ApprovalQueue::dismiss_confirmation_by_id(const std::string& id) {
  if (current_ && current_->request.id == id) {
    current_->reply.send({});
    end_current();
  }
  answer_waiting([&id](const PendingDialog& dialog) { return dialog.request.id == id; }, false);
}

void ApprovalQueue::answer_waiting(const std::function<bool(const PendingDialog&)>& is_meant, bool approved) {
  const auto meant = std::ranges::stable_partition(pending_dialogs_, std::not_fn(is_meant));
  for (PendingDialog& dialog : meant) dialog.reply.send(make_answer(dialog, approved));
  pending_dialogs_.erase(meant.begin(), meant.end());
}

void ApprovalQueue::drop_abandoned() {
  std::erase_if(pending_dialogs_, [](const PendingDialog& dialog) { return dialog.reply.abandoned(); });
  if (current_ && current_->reply.abandoned()) end_current();
}

void ApprovalQueue::finish_current_confirmation(bool approved) {
  if (!current_) return;
  const ConfirmationRequest& request = current_->request;
  strangers_time_ = clock_() + BETWEEN_STRANGERS;
  for (PendingDialog& dialog : pending_dialogs_) dialog.is_let_in = false;
  pass_over_others(request);
  if (!program_has_pin(request)) {
    website_at_work_ = approved ? website_of(request) : std::nullopt;
    if (approved) pages_time_ = clock_() + BETWEEN_PAGES;
    if (website_at_work_ && request.grants_access) let_website_in(*website_at_work_);
  }
  // Another yes may have been to a question that comes before the one for the PIN.
  if (!approved || request.pin_required || program_has_pin(request)) end_list_that_others_wait_for();
  current_->reply.send(make_answer(*current_, approved));
  end_current();
}

// What else it has asked for meanwhile is no first contact any more.
void ApprovalQueue::let_website_in(const std::string& website) {
  const auto is_its = [&](const PendingDialog& dialog) { return website_of(dialog.request) == website; };
  const auto may_it_connect = [&](const PendingDialog& dialog) {
    return is_its(dialog) && dialog.request.grants_access && !dialog.request.pin_required;
  };
  answer_waiting(may_it_connect, true);
  for (PendingDialog& dialog : pending_dialogs_) {
    if (!is_its(dialog) || !dialog.request.pin_required) continue;
    dialog.takes_pin = true;
    dialog.request.asker_is_known = true;
    dialog.request.grants_access = false;
    dialog.place_in_line = 0;
  }
  std::ranges::stable_sort(pending_dialogs_, {}, &PendingDialog::place_in_line);
}

// Whoever gets no question orders again, so it is the website that waits, and not the order.
void ApprovalQueue::pass_over_others(const ConfirmationRequest& answered) {
  const auto before = std::exchange(passed_over_, {});
  for (const PendingDialog& dialog : pending_dialogs_) {
    const auto& website = website_of(dialog.request);
    if (website == website_of(answered)) continue;
    const auto since = before.find(website);
    passed_over_.emplace(website, since == before.end() ? clock_() : since->second);
  }
}

void ApprovalQueue::end_list_that_others_wait_for() {
  const auto next = std::ranges::find_if(pending_dialogs_, [this](const PendingDialog& dialog) {
    const auto since = passed_over_.find(website_of(dialog.request));
    return dialog.request.asker_is_known && since != passed_over_.end() &&
           clock_() - since->second >= LONGEST_LIST;
  });
  if (next == pending_dialogs_.end()) return;
  website_at_work_.reset();
  std::rotate(pending_dialogs_.begin(), next, next + 1);
}

void ApprovalQueue::refuse_all() {
  finish_current_confirmation(false);
  for (PendingDialog& dialog : std::exchange(pending_dialogs_, {}))
    dialog.reply.send(make_answer(dialog, false));
}

bool ApprovalQueue::let_in() {
  bool calls_person = false;
  for (PendingDialog& dialog : pending_dialogs_) {
    if (dialog.is_let_in || clock_() < time_to_come(dialog.request)) continue;
    if (!dialog.request.asker_is_known) {
      strangers_time_ = clock_() + BETWEEN_STRANGERS;
      website_at_work_.reset();
    }
    dialog.is_let_in = true;
    calls_person |= !std::exchange(dialog.has_called, true);
  }
  const auto next = std::ranges::find_if(pending_dialogs_, &PendingDialog::is_let_in);
  if (next == pending_dialogs_.end()) return false;
  const bool makes_room = current_ && !current_->request.asker_is_known && !current_->is_begun;
  if (current_ && !(makes_room && next->request.asker_is_known)) return calls_person;

  std::optional<PendingDialog> left = std::exchange(current_, std::move(*next));
  pending_dialogs_.erase(next);
  ++turn_;
  if (left) {
    left->is_let_in = false;
    left->content_fit = {};
    strangers_time_ = clock_() + BETWEEN_STRANGERS;
    put_in_line(std::move(*left));
  }
  if (!current_->request.asker_is_known) last_strangers_.push_back(current_->request.website);
  if (last_strangers_.size() > MOST_DIALOGS) last_strangers_.pop_front();
  return true;
}

std::optional<SteadyTime> ApprovalQueue::next_time() const {
  std::optional<SteadyTime> next;
  for (const PendingDialog& dialog : pending_dialogs_)
    if (const SteadyTime time = time_to_come(dialog.request); !dialog.is_let_in && time > clock_())
      next = std::min(time, next.value_or(time));
  return next;
}

SteadyTime ApprovalQueue::time_to_come(const ConfirmationRequest& request) const {
  if (website_at_work_ && website_of(request) == website_at_work_) return {};
  if (!request.asker_is_known) return strangers_time_;
  const bool is_our_own = !request.website;
  return is_our_own || program_has_pin(request) ? SteadyTime() : pages_time_;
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
