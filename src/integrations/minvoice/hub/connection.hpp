#pragma once

#include "async/async.hpp"

namespace vezuz_izev::minvoice {

// One page, across all the sockets and polls that it uses: the messages that wait for it. Each goes to
// exactly one transport. Safe from any thread.
class HubConnection {
 public:
  explicit HubConnection(std::string token, bool is_strangers = false)
      : token(std::move(token)), is_strangers(is_strangers) {}
  ~HubConnection();

  const std::string token;
  const bool is_strangers;  // negotiated by a page that may not invoke
  const std::shared_ptr<CancellationSignal> aborted = std::make_shared<CancellationSignal>();

  // While megabytes wait for all pages together, one that lets its messages pile up loses the oldest.
  void queue_hub_message(std::string text);
  void put_back(std::string text);  // it was taken and could not be sent, so it is the next one again
  std::optional<std::string> take_hub_message();

  // Fires with the next message, or has fired while one wake-up is pending. Waiting uses nothing up, so a
  // transport that goes away leaves the wake-up to the others.
  std::shared_ptr<Event> wake() const;

  struct Awakening {
    bool had_wake_up;  // else another transport was quicker
    std::optional<std::string> message;
  };
  Awakening answer_wake();  // uses up the pending wake-up and takes the next message, in one step

 private:
  std::optional<std::string> pop();
  void count(const std::string& text);

  mutable std::mutex mutex_;
  std::deque<std::string> queue_;
  std::size_t bytes_ = 0;
  std::shared_ptr<Event> wake_ = std::make_shared<Event>();
};

}  // namespace vezuz_izev::minvoice
