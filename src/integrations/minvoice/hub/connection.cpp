#include "integrations/minvoice/hub/connection.hpp"

namespace vezuz_izev::minvoice {

void HubConnection::queue_hub_message(std::string text) {
  std::lock_guard lock(mutex_);
  queue_.push_back(std::move(text));
  wake_->fire();
}

void HubConnection::put_back(std::string text) {
  std::lock_guard lock(mutex_);
  queue_.push_front(std::move(text));
  wake_->fire();
}

std::optional<std::string> HubConnection::take_hub_message() {
  std::lock_guard lock(mutex_);
  return pop();
}

std::shared_ptr<Event> HubConnection::wake() const {
  std::lock_guard lock(mutex_);
  return wake_;
}

HubConnection::Awakening HubConnection::answer_wake() {
  std::lock_guard lock(mutex_);
  const bool is_pending = wake_->fired();
  if (is_pending) wake_ = std::make_shared<Event>();
  return {is_pending, pop()};
}

std::optional<std::string> HubConnection::pop() {
  if (queue_.empty()) return std::nullopt;
  std::string text = std::move(queue_.front());
  queue_.pop_front();
  return text;
}

}  // namespace vezuz_izev::minvoice
