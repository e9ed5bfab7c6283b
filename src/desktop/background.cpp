#include "desktop/background.hpp"

#include <thread>
#include <utility>

namespace vezuz_izev {

Background::Background(std::function<void()> wake_window) : state_(std::make_shared<State>()) {
  state_->wake_window = std::move(wake_window);
}

Background::~Background() {
  std::deque<Job> jobs;
  std::deque<Completion> completions;
  std::lock_guard lock(state_->mutex);
  state_->closed = true;
  jobs.swap(state_->jobs);
  completions.swap(state_->completions);
  state_->changed.notify_all();
}

void Background::submit(Job job) {
  if (!std::exchange(started_, true)) std::thread([state = state_] { work(state); }).detach();
  std::lock_guard lock(state_->mutex);
  state_->jobs.push_back(std::move(job));
  state_->changed.notify_all();
}

void Background::deliver() {
  std::deque<Completion> completions;
  {
    std::lock_guard lock(state_->mutex);
    completions.swap(state_->completions);
  }
  for (Completion& complete : completions)
    if (complete) complete();
}

void Background::work(const std::shared_ptr<State>& state) {
  std::unique_lock lock(state->mutex);
  while (true) {
    state->changed.wait(lock, [&state] { return state->closed || !state->jobs.empty(); });
    if (state->closed) return;
    Job job = std::exchange(state->jobs.front(), {});
    state->jobs.pop_front();
    lock.unlock();
    Completion completion = job();
    job = {};
    lock.lock();
    if (state->closed) return;
    state->completions.push_back(std::move(completion));
    state->wake_window();
  }
}

}  // namespace vezuz_izev
