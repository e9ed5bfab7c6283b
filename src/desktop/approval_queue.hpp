#pragma once

#include <map>

#include "desktop/approval.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

// The approvals that wait for the person, in the order they came, but those of askers we know before those of
// strangers, who take turns: any page can fill the line. One is on screen, and stays there, unless it is a
// stranger's that nobody has begun to answer: who has just ordered something at their portal looks for that.
class ApprovalQueue {
 public:
  static constexpr std::size_t MOST_DIALOGS = 64;

  // Who has just answered takes the next question for more of the same, so other websites wait. A page that
  // goes on asking also leaves the person the time to close it.
  static constexpr std::chrono::seconds BETWEEN_STRANGERS{10}, BETWEEN_PAGES{3};
  // A list goes on without a pause, and keeps pages that we know waiting for no longer than this.
  static constexpr std::chrono::seconds LONGEST_LIST{30};

  explicit ApprovalQueue(SteadyClock clock) : clock_(std::move(clock)) {}
  ~ApprovalQueue() { refuse_all(); }

  PendingDialog* current() { return current_ ? &*current_ : nullptr; }
  std::size_t size() const { return pending_dialogs_.size() + (current_ ? 1 : 0); }
  std::size_t turn() const { return turn_; }  // changes whenever the dialog on screen does

  // Not when the requester has gone. Of too many, the last one makes room and learns that there will be no
  // answer.
  void accept(Confirm command);
  void dismiss_confirmation_by_id(const std::string& id);
  void drop_abandoned();
  void finish_current_confirmation(bool approved);
  void refuse_all();

  // Lets those come whose time it is, and puts the next one on screen. True when the person is to be called:
  // once for each that may come, and whenever one comes on screen. Who has left a question is left in peace.
  bool let_in();
  std::optional<SteadyTime> next_time() const;  // when that may let in another

 private:
  std::size_t place_in_line(const ConfirmationRequest& request) const;
  SteadyTime time_to_come(const ConfirmationRequest& request) const;
  void put_in_line(PendingDialog dialog);
  void answer_waiting(const std::function<bool(const PendingDialog&)>& is_meant, bool approved);
  void let_website_in(const std::string& website);
  void pass_over_others(const ConfirmationRequest& answered);
  void end_list_that_others_wait_for();
  void end_current();

  SteadyClock clock_;
  std::deque<PendingDialog> pending_dialogs_;
  std::optional<PendingDialog> current_;
  std::size_t turn_ = 0;
  SteadyTime strangers_time_, pages_time_;  // when the next one may come
  // It got the last answer, a yes, and need not wait. Programs that have the PIN do not count.
  std::optional<std::string> website_at_work_;
  // Since when each that is in line has seen others answered.
  std::map<std::optional<std::string>, SteadyTime> passed_over_;
  std::deque<std::optional<std::string>> last_strangers_;  // whose questions were on screen
};

}  // namespace vezuz_izev
