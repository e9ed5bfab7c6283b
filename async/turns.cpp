#include "async/turns.hpp"

namespace vezuz_izev {

struct Turns::Queue {
  std::mutex mutex;
  std::deque<Event*> places;  // it is the first one's turn
};

Turns::Turns() : queue_(std::make_shared<Queue>()) {}

Turns::Turn::Turn(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {
  std::lock_guard lock(queue_->mutex);
  queue_->places.push_back(come_.get());
  queue_->places.front()->fire();
}

void Turns::Turn::end() {
  const auto queue = std::exchange(queue_, nullptr);
  if (!queue) return;
  std::lock_guard lock(queue->mutex);
  queue->places.erase(std::ranges::find(queue->places, come_.get()));
  if (!queue->places.empty()) queue->places.front()->fire();
}

Task<Turns::Turn> Turns::take() {
  Turn turn(queue_);
  co_await turn.come_->wait();
  co_return turn;
}

}  // namespace vezuz_izev
