#pragma once

#include "integrations/minvoice/hub/connection.hpp"
#include "integrations/minvoice/hub/hub.hpp"

namespace vezuz_izev::minvoice {

// Of pages that may invoke, and as many of strangers.
inline constexpr std::ptrdiff_t HUB_CONNECTION_CAPACITY = 256;

// What an invocation may cost, from its reading to its answer; given back with the last copy.
using CallRoom = std::shared_ptr<const void>;

struct HubPage;

// What the routes and sessions of one listener share. Safe from any thread.
class HubState {
 public:
  HubState(const HubDialect& dialect, HubHandler handler, HubTimes times)
      : dialect(dialect), handler(std::move(handler)), times(times) {}

  const HubDialect dialect;
  const HubHandler handler;
  const HubTimes times;

  // Gives the new token. `site` is empty for a page that may not invoke. The oldest of its kind that
  // waits for no answer makes room; whoever still holds its connection goes on with it. Pages of the site
  // that nothing serves are recalled: a browser closes a page's connections before it loads it again.
  std::string register_connection(std::string site);
  Result<std::shared_ptr<HubConnection>> check_connection_token(std::string_view token) const;
  void forget(const std::shared_ptr<HubConnection>& connection);
  void person_is_at(const HubPage& page) const;

  // A call outlives the message that brought it, so the budget of messages does not cover it.
  Result<CallRoom> room_for_call(std::size_t message_size) const;

  // Each message has the listener's next cursor.
  std::string init_message();
  std::string resume_message();
  std::string callback_message(std::string argument);

 private:
  std::string next_hub_cursor();

  std::atomic<std::uint64_t> next_message_id_ = 0;
  const std::shared_ptr<std::atomic<std::size_t>> price_of_calls_ =
      std::make_shared<std::atomic<std::size_t>>();
  mutable std::mutex mutex_;
  std::deque<std::shared_ptr<HubConnection>> connections_;  // the oldest first
};

// A page whose token and origin were checked.
struct HubPage {
  std::shared_ptr<HubState> hub;
  std::shared_ptr<HubConnection> connection;
  std::string origin;
  std::string numbering = connection->token;
};

// Starts the handler and does not wait for it. Its answer is queued for the page. `executor` is that page's
// alone: what the person allows to one call holds for the next.
void start_dispatch(const asio::any_io_executor& executor, HubPage page, HubInvocation invocation,
                    CallRoom room);

}  // namespace vezuz_izev::minvoice
