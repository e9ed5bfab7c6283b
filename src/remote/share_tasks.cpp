#include "remote/share_tasks.hpp"

namespace vezuz_izev::remote {

void ShareTasks::start(const asio::any_io_executor& runtime, Task<> share) {
  std::lock_guard lock(mutex_);
  std::erase_if(tasks_, [](TaskHandle& task) { return task.finished().fired(); });
  tasks_.push_back(spawn(runtime, std::move(share)));
}

Task<> ShareTasks::all_ended() {
  std::unique_lock lock(mutex_);
  std::vector<TaskHandle> tasks = tasks_;
  lock.unlock();
  for (TaskHandle& task : tasks) co_await task.finished().wait();
}

}  // namespace vezuz_izev::remote
