#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

namespace vezuz_izev {

// Work that would hold up a frame: the disk, other programs, the session bus, a person in a file chooser.
// Jobs run one after the other on a thread of their own. What a job returns is run by the window's thread in
// a later frame.
class Background {
 public:
  using Completion = std::move_only_function<void()>;
  using Job = std::move_only_function<Completion()>;

  explicit Background(std::function<void()> wake_window);
  ~Background();  // does not wait for the running job, which must own what it touches; what it returns is
                  // released
  Background(const Background&) = delete;
  Background& operator=(const Background&) = delete;

  void submit(Job job);
  void deliver();

 private:
  struct State {
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<Job> jobs;
    std::deque<Completion> completions;
    std::function<void()> wake_window;
    bool closed = false;
  };
  static void work(const std::shared_ptr<State>& state);

  std::shared_ptr<State> state_;
  bool started_ = false;
};

}  // namespace vezuz_izev
