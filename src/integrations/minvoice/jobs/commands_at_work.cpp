#include "integrations/minvoice/jobs/commands_at_work.hpp"

#include "signing/confirmation.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::chrono::seconds BETWEEN_QUESTIONS{10};  // of a new website, at the window

}  // namespace

struct CommandsAtWork::Order {
  const SteadyTime begun;
  std::vector<std::shared_ptr<CancellationSignal>>
      pages;  // that wait for it; each fires when its page has gone
  const std::shared_ptr<CancellationSignal> called_off = std::make_shared<CancellationSignal>();
  bool is_answered = false;
  std::shared_ptr<Order> newer;  // has taken its place
  Answer answer = std::unexpected(website_disconnected_error());
  Event ended;
};

Task<CommandsAtWork::Answer> CommandsAtWork::answer(JsonArray command, Caller caller, Work work,
                                                    RepeatedBy repeated_by) {
  command.emplace_back(caller.origin);
  std::string name = write_json(std::move(command));
  auto order = order_to_join(name, caller, repeated_by);
  if (!order) {
    order = std::make_shared<Order>(clock_());
    order->pages.push_back(caller.cancellation);
    co_await carry_out(std::move(name), order, std::move(caller), std::move(work));
  }
  while (true) {
    co_await order->ended.wait();
    if (!order->newer) co_return order->answer;
    order = order->newer;
  }
}

bool is_called_off(const ServiceError& error) {
  return error.code == website_disconnected_error().code;
}

std::shared_ptr<CommandsAtWork::Order> CommandsAtWork::order_to_join(const std::string& name,
                                                                     const Caller& caller,
                                                                     RepeatedBy repeated_by) {
  if (caller.service->store->website_is_paired(caller.origin).value_or(true)) return nullptr;
  std::lock_guard lock(mutex_);
  const auto place = orders_.find(name);
  if (place == orders_.end() || !std::ranges::count(place->second->pages, caller.cancellation))
    return nullptr;
  const bool is_early = clock_() < place->second->begun + BETWEEN_QUESTIONS;
  return is_early || repeated_by == RepeatedBy::page ? place->second : nullptr;
}

// Gives the order that was at work. Unless the person has answered that one, it has made way.
std::shared_ptr<CommandsAtWork::Order> CommandsAtWork::take_place(const std::string& name,
                                                                  const std::shared_ptr<Order>& order) {
  std::lock_guard lock(mutex_);
  std::shared_ptr<Order>& place = orders_[name];
  if (place && place->is_answered) return place;
  if (place) {
    place->newer = order;
    order->pages.insert(order->pages.end(), place->pages.begin(), place->pages.end());
    place->called_off->fire();
  }
  return std::exchange(place, order);
}

Task<> CommandsAtWork::carry_out(std::string name, std::shared_ptr<Order> order, Caller caller, Work work) {
  struct End {
    CommandsAtWork& all;
    const std::shared_ptr<Order>& order;
    ~End() {
      std::lock_guard lock(all.mutex_);
      std::erase_if(all.orders_, [this](const auto& place) { return place.second == order; });
      order->ended.fire();
    }
  } end{*this, order};
  while (const auto before = take_place(name, order)) {
    co_await before->ended.wait();
    if (before->newer == order) break;
    if (!before->answer) continue;  // who asks after a failure does not hear of it
    order->answer = before->answer;
    co_return;
  }
  if (order->called_off->fired()) co_return;

  caller.cancellation = order->called_off;
  caller.when_answered = [this, order] {
    std::lock_guard lock(mutex_);
    order->is_answered = true;
  };
  std::optional<Answer> answer;
  co_await run_beside(watch_pages(order),
                      [&](TaskHandle) { return keep_value(work(std::move(caller)), answer); });
  if (*answer || !order->called_off->fired()) order->answer = std::move(*answer);
}

Task<> CommandsAtWork::watch_pages(std::shared_ptr<Order> order) {
  for (const auto& page_gone : order->pages) co_await page_gone->wait();
  std::lock_guard lock(mutex_);
  if (!order->is_answered) order->called_off->fire();
}

}  // namespace vezuz_izev::minvoice
