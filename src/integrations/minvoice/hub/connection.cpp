#include "integrations/minvoice/hub/connection.hpp"

namespace vezuz_izev::minvoice {

namespace {

constexpr std::size_t BYTES_OF_ALL_QUEUES = 16 << 20;
constexpr std::size_t BYTES_OF_ANY_QUEUE = 16 << 10;  // whatever the others hold
std::atomic<std::size_t> bytes_of_all_queues = 0;

}  // namespace

HubConnection::~HubConnection() {
  bytes_of_all_queues -= bytes_;
}

void HubConnection::count(const std::string& text) {
  bytes_ += text.size();
  bytes_of_all_queues += text.size();
}

void HubConnection::queue_hub_message(std::string text) {
  std::lock_guard lock(mutex_);
  count(text);
  queue_.push_back(std::move(text));
  while (bytes_ > BYTES_OF_ANY_QUEUE && bytes_of_all_queues > BYTES_OF_ALL_QUEUES) pop();
  wake_->fire();
}

void HubConnection::put_back(std::string text) {
  std::lock_guard lock(mutex_);
  count(text);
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
  bytes_ -= text.size();
  bytes_of_all_queues -= text.size();
  return text;
}

}  // namespace vezuz_izev::minvoice
