#include "integrations/minvoice/hub/connection.hpp"

namespace vezuz_izev::minvoice {

namespace {

constexpr std::size_t BYTES_OF_ALL_QUEUES = 16 << 20;
constexpr std::size_t BYTES_OF_ANY_QUEUE = 16 << 10;  // whatever the others hold
std::atomic<std::size_t> bytes_of_all_queues = 0;

Task<> fire_after(Milliseconds limit, std::weak_ptr<CancellationSignal> signal) {
  co_await sleep_for(limit);
  if (const auto wanted = signal.lock()) wanted->fire();
}

}  // namespace

HubConnection::~HubConnection() {
  stop_awaiting();
  bytes_of_all_queues -= bytes_;
}

HubConnection::Visit::Visit(const asio::any_io_executor& executor, std::shared_ptr<HubConnection> connection)
    : executor_(executor), connection_(std::move(connection)) {
  std::lock_guard lock(connection_->mutex_);
  recalled_ = connection_->recall_;
  connection_->shown_->fire();
  ++connection_->visits_;
  connection_->stop_awaiting();
}

HubConnection::Visit::~Visit() {
  std::lock_guard lock(connection_->mutex_);
  if (--connection_->visits_ == 0) connection_->await_page(executor_);
}

void HubConnection::await_page(const asio::any_io_executor& executor) {
  stop_awaiting();
  absence_ = spawn(executor, fire_after(absence_limit_, gone_));
}

void HubConnection::stop_awaiting() {
  if (absence_) absence_->cancel();
  absence_.reset();
}

std::shared_ptr<PageSignal> HubConnection::signal_for_call(const asio::any_io_executor& executor) {
  std::lock_guard lock(mutex_);
  auto gone = gone_.lock();
  if (!gone || gone->fired()) gone_ = gone = std::make_shared<PageSignal>();
  if (visits_ == 0) await_page(executor);
  return gone;
}

void HubConnection::page_has_gone() {
  std::lock_guard lock(mutex_);
  if (const auto gone = gone_.lock()) gone->fire();
}

void HubConnection::recall() {
  std::lock_guard lock(mutex_);
  const auto gone = gone_.lock();
  const bool has_gone_for_good = gone && gone->fired() && !gone->may_come_again;
  if (!gone || has_gone_for_good) return;
  if (shown_->fired()) shown_ = std::make_shared<Event>();
  gone->may_come_again = true;
  gone->fire();
  std::exchange(recall_, std::make_shared<Event>())->fire();
}

bool HubConnection::is_served() const {
  std::lock_guard lock(mutex_);
  return visits_ > 0;
}

Task<std::shared_ptr<PageSignal>> HubConnection::signal_once_shown(std::shared_ptr<PageSignal> signal) {
  std::shared_ptr<Event> shown;
  {
    std::lock_guard lock(mutex_);
    if (!signal->may_come_again) co_return nullptr;
    shown = shown_;
  }
  const auto executor = co_await asio::this_coro::executor;
  Deadline absence(executor, absence_limit_);
  if (co_await first_of(*shown, absence.passed()) == 1) co_return nullptr;
  co_return signal_for_call(executor);
}

bool HubConnection::awaits_answer() const {
  std::lock_guard lock(mutex_);
  return !gone_.expired();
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
