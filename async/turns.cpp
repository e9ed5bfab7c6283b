#include "async/turns.hpp"

#include <list>
#include <ranges>

namespace vezuz_izev {

struct Turns::Queue {
  const std::size_t at_once;
  std::mutex mutex;
  std::list<Event*> places;  // it is the turn of the first ones

  void call_next() {
    for (Event* const place : places | std::views::take(at_once)) place->fire();
  }
};

Turns::Turns(std::size_t at_once) : queue_(std::make_shared<Queue>(at_once)) {}

Turns::Turn::Turn(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {
  std::lock_guard lock(queue_->mutex);
  queue_->places.push_back(come_.get());
  queue_->call_next();
}

void Turns::Turn::end() {
  const auto queue = std::exchange(queue_, nullptr);
  if (!queue) return;
  std::lock_guard lock(queue->mutex);
  queue->places.erase(std::ranges::find(queue->places, come_.get()));
  queue->call_next();
}

Task<Turns::Turn> Turns::take() {
  Turn turn(queue_);
  co_await turn.come_->wait();
  co_return turn;
}

}  // namespace vezuz_izev
