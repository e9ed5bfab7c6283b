#pragma once

#include "async/async.hpp"

namespace vezuz_izev {

// Something that one may have at a time, or a few. Tasks wait for it in the order of their coming, without a
// thread; one that is cancelled leaves the queue.
class Turns {
  struct Queue;

 public:
  // Lasts until it is let go of, on any thread. Move it into a blocking call that may outlive its task.
  class Turn {
   public:
    Turn(Turn&&) = default;
    Turn& operator=(Turn&&) = delete;
    ~Turn() { end(); }

    void end();

   private:
    friend class Turns;
    explicit Turn(std::shared_ptr<Queue> queue);

    std::shared_ptr<Queue> queue_;
    std::unique_ptr<Event> come_ = std::make_unique<Event>();
  };

  explicit Turns(std::size_t at_once = 1);
  Task<Turn> take();

 private:
  std::shared_ptr<Queue> queue_;
};

}  // namespace vezuz_izev
