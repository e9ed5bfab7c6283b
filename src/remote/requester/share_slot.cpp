#include "remote/requester/share_slot.hpp"

namespace vezuz_izev::remote {

void RequesterShareSlot::open(asio::any_io_executor runtime) {
  std::lock_guard lock(mutex_);
  runtime_ = std::move(runtime);
}

void RequesterShareSlot::close() {
  std::lock_guard lock(mutex_);
  runtime_.reset();
  if (const auto stopped = std::exchange(current_, nullptr)) stopped->fire();
}

bool RequesterShareSlot::replace(const std::function<Task<>(ShareStopSignal)>& begin) {
  std::lock_guard lock(mutex_);
  if (!runtime_) return false;
  if (const auto replaced = std::exchange(current_, std::make_shared<CancellationSignal>())) {
    replaced->fire();
    board_.push_remote_share_event(share_event::Ended{"Phiên ghép nối trước đã được dừng để tạo phiên mới"});
  }
  tasks_.start(*runtime_, begin(current_));
  return true;
}

void RequesterShareSlot::report(const ShareStopSignal& share, RemoteShareEvent event) {
  std::lock_guard lock(mutex_);
  if (share == current_) board_.push_remote_share_event(std::move(event));
}

void RequesterShareSlot::finish(const ShareStopSignal& share, RemoteShareEvent last_event) {
  std::lock_guard lock(mutex_);
  if (share != current_) return;
  current_ = nullptr;
  board_.push_remote_share_event(std::move(last_event));
}

}  // namespace vezuz_izev::remote
