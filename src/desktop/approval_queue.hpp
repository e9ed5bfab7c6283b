#pragma once

#include "desktop/approval.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {

// The approvals that wait for the person, in the order they came. One is on screen.
class ApprovalQueue {
 public:
  static constexpr std::size_t MOST_DIALOGS = 64;

  explicit ApprovalQueue(SteadyClock clock = std::chrono::steady_clock::now) : clock_(std::move(clock)) {}
  ~ApprovalQueue() { refuse_all(); }

  PendingDialog* current() { return current_ ? &*current_ : nullptr; }
  std::size_t size() const { return pending_dialogs_.size() + (current_ ? 1 : 0); }

  // False when there are too many, or the requester has gone; it then learns that there will be no answer.
  bool accept(Confirm command);
  void dismiss_confirmation_by_id(const std::string& id);
  void drop_abandoned();
  void finish_current_confirmation(bool approved);
  void refuse_all();

  // What is typed for a dialog that ends by itself must not reach the one after it.
  bool ignores_keys() const { return clock_() < keys_count_from_; }
  void press(DialogKey key);
  void type(std::string_view text);
  void edit(EditKey key, bool select, bool whole_side);
  void decide(Decision decision);

 private:
  void show_next();
  void ended_by_itself();

  SteadyClock clock_;
  std::deque<PendingDialog> pending_dialogs_;
  std::optional<PendingDialog> current_;
  std::chrono::steady_clock::time_point shown_at_;
  std::chrono::steady_clock::time_point keys_count_from_;
};

}  // namespace vezuz_izev
