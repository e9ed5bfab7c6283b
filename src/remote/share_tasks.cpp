#include "remote/share_tasks.hpp"

namespace vezuz_izev::remote {
namespace {

Task<> run(Task<> share, [[maybe_unused]] std::shared_ptr<void> running) {
  co_await std::move(share);
}

}  // namespace

void ShareTasks::start(const asio::any_io_executor& runtime, Task<> share) {
  const auto end = std::make_shared<Event>();
  std::shared_ptr<void> running(nullptr, [end](void*) { end->fire(); });
  {
    std::lock_guard lock(mutex_);
    std::erase_if(ends_, [](const auto& earlier) { return earlier->fired(); });
    ends_.push_back(end);
  }
  spawn(runtime, run(std::move(share), std::move(running)));
}

Task<> ShareTasks::all_ended() {
  std::unique_lock lock(mutex_);
  const auto ends = ends_;
  lock.unlock();
  for (const auto& end : ends) co_await end->wait();
}

}  // namespace vezuz_izev::remote
