#include "remote/requester/share_slot.hpp"

#include <algorithm>

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t MOST_ISSUED_LINKS = 64;

}  // namespace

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
  spawn(*runtime_, begin(current_));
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

void IssuedShareRegistry::add(std::string request_hash, UnixSeconds invite_expires_at, UnixSeconds now) {
  std::lock_guard lock(mutex_);
  forget_expired(now);
  if (expiries_.size() == MOST_ISSUED_LINKS)
    expiries_.erase(std::ranges::min_element(expiries_, {}, [](const auto& link) { return link.second; }));
  expiries_[std::move(request_hash)] = invite_expires_at;
}

bool IssuedShareRegistry::link_issued_here(const std::string& request_hash, UnixSeconds now) {
  std::lock_guard lock(mutex_);
  forget_expired(now);
  return expiries_.contains(request_hash);
}

void IssuedShareRegistry::forget_expired(UnixSeconds now) {
  std::erase_if(expiries_, [now](const auto& link) { return link.second < now; });
}

}  // namespace vezuz_izev::remote
