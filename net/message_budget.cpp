#include "net/message_budget.hpp"

#include <malloc.h>

#include <algorithm>
#include <unordered_map>

#include "foundation/json_scan.hpp"
#include "net/memory_return.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t SMALL_MESSAGE = 32 << 10;
constexpr std::size_t MESSAGE_PRICE = 256;  // of keeping even an empty one

// Once small messages come to this much together, each peer is left with room for ordinary requests.
constexpr std::size_t ALL_SMALL_MESSAGES = 16 << 20;
constexpr std::size_t SMALL_MESSAGES_OF_A_PEER = 8 << 10;
std::atomic<std::size_t> all_small_messages = 0;

// Each reader that waits holds a piece that is not paid for, and is woken whenever room is given back.
constexpr std::size_t MOST_WAITING = 256;

// Nobody is dropped sooner: an honest upload over loopback needs a fraction of it.
constexpr auto PATIENCE = 2s;
constexpr auto NEXT_LOOK = 250ms;

// The search for slow peers goes through thousands of shares, so it is not made for every piece.
constexpr auto NEXT_SEARCH = 50ms;
constexpr std::size_t LEAST_ROOM_MADE = 1 << 20;

// Read as JSON, a text of tiny values takes a hundred times its size, so each place where a value could begin
// is paid for as if it were this many bytes; up to as many as the reader takes.
constexpr std::size_t VALUE_PRICE = 100;

std::size_t possible_values(std::string_view text) {
  std::size_t count = 0;
  for (const char mark : {',', '[', '{'})
    for (auto at = text.find(mark); at != text.npos; at = text.find(mark, at + 1)) ++count;
  // A text inside the text may be read as JSON too, with its marks spelt as escapes.
  for (auto at = text.find("\\u00"); at != text.npos; at = text.find("\\u00", at + 1))
    count += at + 4 < text.size() && std::string_view("257").contains(text[at + 4]);
  return count;
}

// Left to itself, the allocator learns to keep blocks of up to 32 MiB, and a flood's memory would stay with
// us.
void return_large_blocks_to_the_system() {
  mallopt(M_MMAP_THRESHOLD, 256 << 10);
  mallopt(M_TRIM_THRESHOLD, 2 << 20);
}

}  // namespace

class MessageBudget {
 public:
  static MessageBudget& of(const asio::any_io_executor& executor) {
    static MessageBudget strangers, known;
    return is_trusted(executor) ? known : strangers;
  }

  // Nothing when the claim now has `size`; else what to wait for before the next try.
  std::shared_ptr<Event> raise(MessageClaim& claim, std::size_t size) {
    std::lock_guard lock(mutex_);
    Share& share = shares_[&claim];
    if (claim.dropped_.fired()) return given_back_;
    const std::size_t others = used_ - share.size;
    if (others != 0 && others + size > MESSAGE_BUDGET) {
      const auto now = std::chrono::steady_clock::now();
      if (now >= next_search_ && !make_room(others + size - MESSAGE_BUDGET, &claim))
        next_search_ = now + NEXT_SEARCH;
      return given_back_;
    }
    resize(claim, share, size);
    return nullptr;
  }

  // For what is there already and cannot wait.
  void overdraw(MessageClaim& claim, std::size_t size) {
    {
      std::lock_guard lock(mutex_);
      resize(claim, shares_[&claim], size);
    }
    end_overdraft();
  }

  void end_overdraft() {
    std::lock_guard lock(mutex_);
    if (used_ > MESSAGE_BUDGET) make_room(used_ - MESSAGE_BUDGET);
  }

  void finish(MessageClaim& claim) {
    std::lock_guard lock(mutex_);
    shares_[&claim].unfinished_since = Peer::NEVER;
  }

  void give_back(MessageClaim& claim) {
    std::lock_guard lock(mutex_);
    Share& share = shares_[&claim];
    if (claim.dropped_.fired()) leaving_ -= share.size;
    resize(claim, share, 0);
    shares_.erase(&claim);
    std::exchange(given_back_, std::make_shared<Event>())->fire();
  }

  void turn_away(MessageClaim& claim) {
    std::lock_guard lock(mutex_);
    if (!claim.dropped_.fired()) drop(claim);
  }

  std::atomic<std::size_t> waiting = 0;

 private:
  struct Share {
    std::size_t size = 0;
    Peer::Time unfinished_since = std::chrono::steady_clock::now();
  };

  MessageBudget() { return_large_blocks_to_the_system(); }

  void resize(MessageClaim& claim, Share& share, std::size_t size) {
    const std::size_t change = size - std::exchange(share.size, size);  // wraps round when it is less
    used_ += change;
    claim.peer_->large_messages += change;
  }

  // False when too few are slow enough to be dropped.
  bool make_room(std::size_t missing, const MessageClaim* asking = nullptr) {
    if (leaving_ >= missing) return true;
    const auto now = std::chrono::steady_clock::now();
    std::vector<std::pair<Peer::Time, MessageClaim*>> slow;
    for (const auto& [claim, share] : shares_) {
      const Peer::Time since = std::min(share.unfinished_since, claim->peer_->written_to_since.load());
      if (since <= now - PATIENCE && claim != asking && share.size != 0 && !claim->dropped_.fired())
        slow.emplace_back(since, claim);
    }
    std::ranges::sort(slow);
    for (const auto& [since, claim] : slow) {
      drop(*claim);
      if (leaving_ >= std::max(missing, LEAST_ROOM_MADE)) return true;
    }
    return false;
  }

  void drop(MessageClaim& claim) {
    leaving_ += shares_[&claim].size;
    claim.dropped_.fire();
    claim.peer_->drop();
  }

  std::mutex mutex_;
  std::unordered_map<MessageClaim*, Share> shares_;
  std::size_t used_ = 0;
  std::size_t leaving_ = 0;  // of that, by those who were dropped and are on their way out
  Peer::Time next_search_;
  std::shared_ptr<Event> given_back_ = std::make_shared<Event>();
};

MessageClaim::~MessageClaim() {
  set_small_price(0);
  if (!budget_) return;
  budget_->give_back(*this);
  return_free_memory_soon();
}

void MessageClaim::set_small_price(std::size_t price) {
  const std::size_t change = price - std::exchange(small_price_, price);  // wraps round when it is less
  peer_->small_messages += change;
  all_small_messages += change;
}

bool MessageClaim::passes_as_small(std::size_t price) {
  if (budget_) return false;
  set_small_price(price);
  const bool has_room =
      all_small_messages <= ALL_SMALL_MESSAGES || peer_->small_messages <= SMALL_MESSAGES_OF_A_PEER;
  if (price <= SMALL_MESSAGE && has_room) return true;
  set_small_price(0);
  return false;
}

Task<bool> MessageClaim::add(std::size_t bytes, std::string_view json) {
  bytes_ += bytes;
  if (values_ < JSON_VALUE_LIMIT) values_ += possible_values(json);
  const std::size_t price = MESSAGE_PRICE + bytes_ + values_ * VALUE_PRICE;
  if (passes_as_small(price)) co_return true;

  // Whoever asks may be known by now: a request's head has told it.
  MessageBudget* const budget = &MessageBudget::of(co_await asio::this_coro::executor);
  if (budget_ && budget_ != budget) budget_->give_back(*this);
  budget_ = budget;
  auto given_back = budget_->raise(*this, price);
  if (!given_back) co_return true;

  // Kept from one look to the next, or whoever comes later could take it.
  struct Waiting {
    MessageBudget& budget;
    const std::size_t place = ++budget.waiting;
    ~Waiting() { --budget.waiting; }
  } waiting{*budget_};
  if (waiting.place > MOST_WAITING) budget_->turn_away(*this);
  while (!dropped_.fired()) {
    Deadline next_look(co_await asio::this_coro::executor, NEXT_LOOK);
    co_await first_of(dropped_, *given_back, next_look.passed());
    given_back = budget_->raise(*this, price);
    if (!given_back) co_return true;
  }
  co_return false;
}

void MessageClaim::hand_over() {
  if (budget_) budget_->finish(*this);
}

Writing::Writing(const std::shared_ptr<Peer>& peer, const asio::any_io_executor& executor, std::size_t size)
    : claim_(peer) {
  peer->written_to_since = std::chrono::steady_clock::now();
  size -= std::min(size, peer->large_messages.load());  // it takes the place of the message that it answers
  if (claim_.passes_as_small(size)) return;

  MessageBudget& budget = MessageBudget::of(executor);
  claim_.budget_ = &budget;
  budget.overdraw(claim_, size);
  patience_.emplace(executor, PATIENCE);
  patience_->async_wait([&budget](boost::system::error_code left) {
    if (!left) budget.end_overdraft();
  });
}

}  // namespace vezuz_izev
