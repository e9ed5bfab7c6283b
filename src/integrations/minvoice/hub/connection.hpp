#pragma once

#include "async/async.hpp"

namespace vezuz_izev::minvoice {

// Fires when a page has gone, or has to show that it is still there.
struct PageSignal : CancellationSignal {
  bool may_come_again = false;  // else the page has gone for good
};

// One page, across all the sockets and polls that it uses: whether it is there, and the messages that wait
// for it. Each goes to exactly one transport. Safe from any thread.
class HubConnection {
 public:
  HubConnection(std::string token, std::string site, Milliseconds absence)
      : token(std::move(token)), site(std::move(site)), absence_limit_(absence) {}
  ~HubConnection();

  const std::string token;
  const std::string site;  // whose page it is; empty for one that may not invoke
  bool is_strangers() const { return site.empty(); }

  // A socket or a poll that serves the page, while it lasts.
  class Visit {
   public:
    Visit(const asio::any_io_executor& executor, std::shared_ptr<HubConnection> connection);
    ~Visit();
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    Event& recalled() const { return *recalled_; }  // fires when the visit has to end

   private:
    const asio::any_io_executor executor_;
    const std::shared_ptr<HubConnection> connection_;
    std::shared_ptr<Event> recalled_;
  };

  // For a call that begins now, to be kept while the page waits for its answer. One that comes back gets
  // another signal for what it asks then.
  std::shared_ptr<PageSignal> signal_for_call(const asio::any_io_executor& executor);
  void page_has_gone();

  // Browsers keep a page that was left frozen for "Back", with its connections. So this ends those of a page
  // that waits for an answer, and one that is there comes again.
  void recall();
  bool is_served() const;  // by a socket or a poll

  // Once `signal` has fired: the one for the same call to begin anew, when the page has shown itself.
  Task<std::shared_ptr<PageSignal>> signal_once_shown(std::shared_ptr<PageSignal> signal);

  bool awaits_answer() const;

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
  // With the lock held, all four.
  void await_page(const asio::any_io_executor& executor);
  void stop_awaiting();
  std::optional<std::string> pop();
  void count(const std::string& text);

  const Milliseconds absence_limit_;
  mutable std::mutex mutex_;
  std::size_t visits_ = 0;
  std::weak_ptr<PageSignal> gone_;  // there while the page waits for an answer
  std::shared_ptr<Event> recall_ = std::make_shared<Event>();
  std::shared_ptr<Event> shown_ = std::make_shared<Event>();  // by the first visit after a recall
  std::optional<TaskHandle> absence_;                         // while nothing serves the page
  std::deque<std::string> queue_;
  std::size_t bytes_ = 0;
  std::shared_ptr<Event> wake_ = std::make_shared<Event>();
};

}  // namespace vezuz_izev::minvoice
