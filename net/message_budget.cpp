#include "net/message_budget.hpp"

#include <malloc.h>

#include <algorithm>
#include <unordered_map>

#include "foundation/json_scan.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t SMALL_MESSAGE = 32 << 10;

// Nobody is dropped sooner: an honest upload over loopback needs a fraction of it.
constexpr auto PATIENCE = 2s;
constexpr auto NEXT_LOOK = 250ms;

// Read as JSON, a text of tiny values takes a hundred times its size, so each place where a value could begin
// is paid for as if it were this many bytes; up to as many as the reader takes.
constexpr std::size_t VALUE_PRICE = 100;

std::size_t possible_values(std::string_view text) {
  std::size_t count = 0;
  for (const char mark : {',', '[', '{'})
    for (auto at = text.find(mark); at != text.npos; at = text.find(mark, at + 1)) ++count;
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
  static MessageBudget& of(const Peer& peer) {
    static MessageBudget strangers, trusted;
    return peer.trusted ? trusted : strangers;
  }

  // Nothing when the claim now has `size`; else what to wait for before the next try.
  std::shared_ptr<Event> raise(MessageClaim& claim, std::size_t size) {
    std::lock_guard lock(mutex_);
    Share& share = shares_[&claim];
    const std::size_t others = used_ - share.size;
    if (others != 0 && others + size > MESSAGE_BUDGET) {
      make_room(claim, others + size - MESSAGE_BUDGET);
      return given_back_;
    }
    used_ = others + size;
    share.size = size;
    return nullptr;
  }

  void finish(MessageClaim& claim) {
    std::lock_guard lock(mutex_);
    shares_[&claim].unfinished_since = Peer::NEVER;
  }

  void give_back(MessageClaim& claim) {
    std::lock_guard lock(mutex_);
    used_ -= shares_[&claim].size;
    shares_.erase(&claim);
    std::exchange(given_back_, std::make_shared<Event>())->fire();
  }

 private:
  struct Share {
    std::size_t size = 0;
    Peer::Time unfinished_since = std::chrono::steady_clock::now();
  };

  MessageBudget() { return_large_blocks_to_the_system(); }

  void make_room(const MessageClaim& asking, std::size_t missing) {
    const auto long_ago = std::chrono::steady_clock::now() - PATIENCE;
    std::size_t freed = 0;  // by those who were dropped and are on their way out
    std::vector<std::pair<Peer::Time, MessageClaim*>> slow;
    for (const auto& [claim, share] : shares_) {
      const Peer::Time since = std::min(share.unfinished_since, claim->peer_->written_to_since.load());
      if (claim->dropped_.fired())
        freed += share.size;
      else if (claim != &asking && share.size != 0 && since <= long_ago)
        slow.emplace_back(since, claim);
    }
    std::ranges::sort(slow);
    for (const auto& [since, claim] : slow) {
      if (freed >= missing) return;
      freed += shares_[claim].size;
      claim->dropped_.fire();
      claim->peer_->drop();
    }
  }

  std::mutex mutex_;
  std::unordered_map<MessageClaim*, Share> shares_;
  std::size_t used_ = 0;
  std::shared_ptr<Event> given_back_ = std::make_shared<Event>();
};

MessageClaim::~MessageClaim() {
  if (budget_) budget_->give_back(*this);
}

Task<bool> MessageClaim::add(std::string_view piece, Content content) {
  bytes_ += piece.size();
  if (content == Content::text && values_ < JSON_VALUE_LIMIT) values_ += possible_values(piece);
  const std::size_t price = bytes_ + values_ * VALUE_PRICE;
  if (price <= SMALL_MESSAGE) co_return true;

  if (!budget_) budget_ = &MessageBudget::of(*peer_);
  while (!dropped_.fired()) {
    const auto given_back = budget_->raise(*this, price);
    if (!given_back) co_return true;
    Deadline next_look(co_await asio::this_coro::executor, NEXT_LOOK);
    co_await first_of(dropped_, *given_back, next_look.passed());
  }
  co_return false;
}

void MessageClaim::hand_over() {
  if (budget_) budget_->finish(*this);
}

}  // namespace vezuz_izev
