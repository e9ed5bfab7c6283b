#pragma once

#include "foundation/json.hpp"
#include "foundation/time.hpp"
#include "signing/caller.hpp"

namespace vezuz_izev::minvoice {

// People correct an invoice and order its signature anew, click twice, or come back to a dialog that is older
// than what they see. So an order takes the place of an equal one that nobody has answered yet, and all
// pages that wait get its answer. What the person has agreed to is carried out to its end, and what they have
// refused stays refused.
//
// The window lets a new website's questions come ten seconds apart. An order that took the place of a younger
// one would leave the person with no question, so it waits for that one's answer. What a page repeats by
// itself always does. Safe from any thread.
class CommandsAtWork {
 public:
  enum class RepeatedBy : std::uint8_t { person, page };

  explicit CommandsAtWork(SteadyClock clock = steady_time) : clock_(std::move(clock)) {}

  using Answer = Result<std::string>;
  using Work = std::function<Task<Answer>(Caller caller)>;

  // `command` holds all that tells it from another one. `work` begins when what it replaces has cleared away
  // after itself. Its caller is cancelled when another order takes its place or every page that waits has
  // gone, and never once the person has answered.
  Task<Answer> answer(JsonArray command, Caller caller, Work work,
                      RepeatedBy repeated_by = RepeatedBy::person);

 private:
  struct Order;

  std::shared_ptr<Order> order_to_join(const std::string& name, const Caller& caller, RepeatedBy repeated_by);
  std::shared_ptr<Order> take_place(const std::string& name, const std::shared_ptr<Order>& order);
  Task<> carry_out(std::string name, std::shared_ptr<Order> order, Caller caller, Work work);
  Task<> watch_pages(std::shared_ptr<Order> order);

  const SteadyClock clock_;
  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Order>> orders_;
};

// Whether that is the answer of an order whose pages left before the person had answered.
bool is_called_off(const ServiceError& error);

}  // namespace vezuz_izev::minvoice
