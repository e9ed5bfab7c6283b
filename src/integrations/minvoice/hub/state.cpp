#include "integrations/minvoice/hub/state.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::minvoice {
namespace {

// Enough for some hundred ordinary calls at once. A message of tiny values takes 64 times its size.
constexpr std::size_t BUDGET_OF_CALLS = 40 << 20;
constexpr std::size_t price_of_call(std::size_t message_size) {
  return (16 << 10) + 64 * message_size;
}

Task<> dispatch(HubPage page, HubInvocation invocation, std::shared_ptr<PageSignal> page_gone,
                [[maybe_unused]] CallRoom room) {
  const HubDialect& dialect = page.hub->dialect;
  const bool is_ours =
      equal_ignoring_ascii_case(invocation.hub, dialect.name) && invocation.method == dialect.method;
  HubCall call{
      std::move(invocation), is_ours, page.origin, page.connection->token, page.numbering, nullptr, [page] {
        page.hub->person_is_at(page);
      }};
  while (true) {
    call.cancellation = page_gone;
    HubAnswer answer = co_await page.hub->handler(call);
    if (answer.is_called_off) page_gone = co_await page.connection->signal_once_shown(std::move(page_gone));
    if (!answer.is_called_off || !page_gone)
      co_return page.connection->queue_hub_message(page.hub->callback_message(std::move(answer.text)));
    call.numbering = new_uuid();
    call.person_is_here = [] {};  // but at the page that has called this one off
  }
}

}  // namespace

std::string HubState::register_connection(std::string site) {
  const auto connection = std::make_shared<HubConnection>(new_uuid(), std::move(site), times.absence);
  const bool is_strangers = connection->is_strangers();
  std::lock_guard lock(mutex_);
  if (std::ranges::count(connections_, is_strangers, &HubConnection::is_strangers) == HUB_CONNECTION_CAPACITY)
    connections_.erase(std::ranges::min_element(connections_, {}, [&](const auto& other) {
      return std::pair(other->is_strangers() != is_strangers, other->awaits_answer());
    }));
  for (const auto& other : connections_)
    if (!is_strangers && other->site == connection->site && !other->is_served()) other->recall();
  connections_.push_back(connection);
  return connection->token;
}

Result<std::shared_ptr<HubConnection>> HubState::check_connection_token(std::string_view token) const {
  const auto uuid = parse_uuid(token);
  if (!uuid)
    return failure("invalid_connection_token", "D-Erazado SignalR connectionToken is missing or invalid");
  const std::string canonical = format_uuid(*uuid);
  std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(connections_, canonical, &HubConnection::token);
  if (found == connections_.end())
    return failure("unknown_connection_token",
                   "D-Erazado SignalR connectionToken was not issued by negotiate");
  return *found;
}

void HubState::person_is_at(const HubPage& page) const {
  std::lock_guard lock(mutex_);
  for (const auto& other : connections_)
    if (other->site == page.origin && other != page.connection) other->recall();
}

void HubState::forget(const std::shared_ptr<HubConnection>& connection) {
  std::lock_guard lock(mutex_);
  std::erase(connections_, connection);
}

Result<CallRoom> HubState::room_for_call(std::size_t message_size) const {
  const std::size_t price = price_of_call(std::min(message_size, HUB_MESSAGE_LIMIT));
  const std::size_t with_this_one = *price_of_calls_ += price;
  CallRoom room(nullptr, [all = price_of_calls_, price](const void*) { *all -= price; });
  if (with_this_one > BUDGET_OF_CALLS)
    return failure("too_many_calls", "too many D-Erazado commands are in progress");
  return room;
}

std::string HubState::init_message() {
  return write_json(JsonObject{{"C", next_hub_cursor()}, {"M", JsonArray()}, {"S", 1}});
}

std::string HubState::resume_message() {
  return write_json(JsonObject{{"C", next_hub_cursor()}, {"M", JsonArray()}});
}

std::string HubState::callback_message(std::string argument) {
  const JsonObject call{
      {"A", JsonArray{Json(std::move(argument))}}, {"H", dialect.name}, {"M", dialect.callback}};
  return write_json(JsonObject{{"C", next_hub_cursor()}, {"M", JsonArray{Json(call)}}});
}

std::string HubState::next_hub_cursor() {
  return fmt::format("d-{0},0|M,{0}", ++next_message_id_);
}

void start_dispatch(const asio::any_io_executor& executor, HubPage page, HubInvocation invocation,
                    CallRoom room) {
  auto page_gone = page.connection->signal_for_call(executor);
  spawn(executor, dispatch(std::move(page), std::move(invocation), std::move(page_gone), std::move(room)));
}

}  // namespace vezuz_izev::minvoice
