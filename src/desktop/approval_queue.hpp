#pragma once

#include "desktop/approval.hpp"

namespace vezuz_izev {

// The approvals that wait for the person, in the order they came, but those of askers we know before those of
// strangers: any page can fill the line. One is on screen, and stays there.
class ApprovalQueue {
 public:
  static constexpr std::size_t MOST_DIALOGS = 64;

  ~ApprovalQueue() { refuse_all(); }

  PendingDialog* current() { return current_ ? &*current_ : nullptr; }
  std::size_t size() const { return pending_dialogs_.size() + (current_ ? 1 : 0); }
  std::size_t turn() const { return turn_; }  // changes whenever the dialog on screen does

  // False when there are too many, or the requester has gone; it then learns that there will be no answer.
  // For somebody we know, the last stranger makes room.
  bool accept(Confirm command);
  void dismiss_confirmation_by_id(const std::string& id);
  void drop_abandoned();
  void finish_current_confirmation(bool approved);
  void refuse_all();

  void decide(Decision decision);

 private:
  void show_next();

  std::deque<PendingDialog> pending_dialogs_;
  std::optional<PendingDialog> current_;
  std::size_t turn_ = 0;
};

}  // namespace vezuz_izev
