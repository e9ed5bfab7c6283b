#include "net/message_budget.hpp"

#include <malloc.h>

#include <algorithm>
#include <list>
#include <unordered_map>

#include "foundation/json_scan.hpp"
#include "net/byte_stream.hpp"
#include "net/memory_return.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t SMALL_MESSAGE = 32 << 10;
constexpr std::size_t MESSAGE_PRICE = 2 << 10;  // of keeping even an empty one, in the room made for it

// Once small messages come to this much together, each peer is left with room for ordinary requests.
constexpr std::size_t ALL_SMALL_MESSAGES = 16 << 20;
constexpr std::size_t SMALL_MESSAGES_OF_A_PEER = 8 << 10;
std::atomic<std::size_t> all_small_messages = 0;

constexpr std::size_t MOST_WAITING = 256;  // each reader that waits holds a piece that is not paid for

// Nobody is dropped sooner: over loopback, honest messages and replies need a fraction of it.
constexpr Milliseconds time_for(std::size_t size) {
  return 2s + size / (20 << 10) * 1ms;
}
constexpr auto NEXT_LOOK = 250ms;

// The search for slow peers goes through thousands of shares, so it is not made for every piece.
constexpr auto NEXT_SEARCH = 50ms;
constexpr std::size_t ROOM_AT_ONCE = 4 << 20;

// Read as JSON, even the shortest value takes up to this many bytes. So each place where one could begin is
// paid for as if it did, up to as many as the reader takes.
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

  // In line for room, until this is destroyed.
  class Place {
   public:
    Place(MessageBudget& budget, MessageClaim& claim, std::size_t size)
        : budget_(budget), claim_(claim), size_(size) {
      budget.line_up(*this);
    }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;
    ~Place() { budget_.leave_line(*this); }

    Event served;

   private:
    friend class MessageBudget;
    MessageBudget& budget_;
    MessageClaim& claim_;
    const std::size_t size_;
  };

  void look_round(MessageClaim& claim) {
    const bool has_left = claim.peer_->stream->peer_has_left();
    std::lock_guard lock(mutex_);
    if (has_left && !claim.dropped_.fired()) drop(claim);
    look_for_slow_peers();
  }

  // For what is there already and cannot wait.
  void overdraw(MessageClaim& claim, std::size_t size) {
    {
      std::lock_guard lock(mutex_);
      take(claim, size);
    }
    end_overdraft();
  }

  void end_overdraft() {
    std::lock_guard lock(mutex_);
    if (used_ > MESSAGE_BUDGET) make_room(used_ - MESSAGE_BUDGET);
  }

  void wait_for_peer(MessageClaim& claim) {
    std::lock_guard lock(mutex_);
    shares_[&claim].waits_since = std::chrono::steady_clock::now();
  }

  void finish(MessageClaim& claim) {
    std::lock_guard lock(mutex_);
    shares_[&claim].stop_clock();
  }

  void give_back(MessageClaim& claim) {
    std::lock_guard lock(mutex_);
    Share& share = shares_[&claim];
    if (claim.dropped_.fired()) leaving_ -= share.size;
    resize(claim, share, 0);
    shares_.erase(&claim);
    if (beyond_ == &claim) beyond_ = nullptr;
    serve_line();
  }

 private:
  struct Share {
    std::size_t size = 0;
    Peer::Time waits_since = Peer::NEVER;  // for its peer
    Peer::Time::duration waited{};         // before

    Peer::Time due() const {
      return waits_since == Peer::NEVER ? waits_since : waits_since - waited + time_for(size);
    }

    void stop_clock() {
      if (waits_since != Peer::NEVER) waited += std::chrono::steady_clock::now() - waits_since;
      waits_since = Peer::NEVER;
    }
  };

  MessageBudget() { return_large_blocks_to_the_system(); }

  void line_up(Place& place) {
    std::lock_guard lock(mutex_);
    if (place.claim_.dropped_.fired()) return;
    shares_[&place.claim_].stop_clock();
    line_.push_back(&place);
    serve_line();
    if (line_.size() > MOST_WAITING) drop(place.claim_);
    if (!line_.empty()) look_for_slow_peers();
  }

  void leave_line(Place& place) {
    std::lock_guard lock(mutex_);
    line_.remove(&place);
  }

  void serve_line() {
    while (Place* const next = next_in_line()) {
      take(next->claim_, next->size_);
      line_.remove(next);
      next->served.fire();
    }
  }

  Place* next_in_line() {
    const auto can_go_on = [this](const Place* place) {
      return &place->claim_ == beyond_ || fits(place->claim_, place->size_);
    };
    const auto first = std::ranges::find_if(line_, can_go_on);
    if (first != line_.end()) return *first;
    if (beyond_ || line_.empty()) return nullptr;
    // Who may go beyond? Neither shall hundreds who stop halfway all come before somebody new, nor those who
    // come again and again before somebody who waits.
    newest_is_next_ = !newest_is_next_;
    const auto size = [this](const Place* place) { return shares_[&place->claim_].size; };
    return newest_is_next_ ? *std::ranges::min_element(line_, {}, size) : line_.front();
  }

  bool fits(MessageClaim& claim, std::size_t size) {
    return used_ - shares_[&claim].size + size <= MESSAGE_BUDGET;
  }

  void take(MessageClaim& claim, std::size_t size) {
    Share& share = shares_[&claim];
    if (!beyond_ && !fits(claim, size)) {
      used_ -= share.size;
      beyond_ = &claim;
    }
    resize(claim, share, size);
  }

  void resize(MessageClaim& claim, Share& share, std::size_t size) {
    const std::size_t change = size - std::exchange(share.size, size);  // wraps round when it is less
    if (&claim != beyond_) used_ += change;
    claim.peer_->large_messages += change;
  }

  void look_for_slow_peers() {
    const auto now = std::chrono::steady_clock::now();
    if (now < next_search_) return;
    next_search_ = now + NEXT_SEARCH;
    make_room(ROOM_AT_ONCE);
  }

  void make_room(std::size_t wanted) {
    if (leaving_ >= wanted) return;
    const auto now = std::chrono::steady_clock::now();
    std::vector<std::pair<Peer::Time, MessageClaim*>> slow;
    for (const auto& [claim, share] : shares_) {
      const Peer::Time due = std::min(share.due(), claim->peer_->reply_due.load());
      if (due <= now && share.size != 0 && !claim->dropped_.fired()) slow.emplace_back(due, claim);
    }
    std::ranges::sort(slow);
    for (const auto& [due, claim] : slow) {
      drop(*claim);
      if (leaving_ >= wanted) return;
    }
  }

  void drop(MessageClaim& claim) {
    leaving_ += shares_[&claim].size;
    std::erase_if(line_, [&](const Place* place) { return &place->claim_ == &claim; });
    claim.dropped_.fire();
    claim.peer_->drop();
  }

  std::mutex mutex_;
  std::unordered_map<MessageClaim*, Share> shares_;
  std::list<Place*> line_;
  const MessageClaim* beyond_ = nullptr;  // the one that may go beyond the budget
  bool newest_is_next_ = false;
  std::size_t used_ = 0;     // by the others
  std::size_t leaving_ = 0;  // by those who were dropped and are on their way out
  Peer::Time next_search_;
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
  MessageBudget::Place place(*budget_, *this, price);
  while (!place.served.fired() && !dropped_.fired()) {
    Deadline next_look(co_await asio::this_coro::executor, NEXT_LOOK);
    if (co_await first_of(dropped_, place.served, next_look.passed()) == 2) budget_->look_round(*this);
  }
  if (!peer_->stream->peer_is_ahead()) budget_->wait_for_peer(*this);
  co_return !dropped_.fired();
}

void MessageClaim::finish() {
  if (budget_) budget_->finish(*this);
}

Writing::Writing(const std::shared_ptr<Peer>& peer, const asio::any_io_executor& executor, std::size_t size)
    : claim_(peer) {
  const Peer::Time due = std::chrono::steady_clock::now() + time_for(size);
  peer->reply_due = due;
  size -= std::min(size, peer->large_messages.load());  // it takes the place of the message that it answers
  if (claim_.passes_as_small(size)) return;

  MessageBudget& budget = MessageBudget::of(executor);
  claim_.budget_ = &budget;
  budget.overdraw(claim_, size);
  patience_.emplace(executor, due);
  patience_->async_wait([&budget](boost::system::error_code left) {
    if (!left) budget.end_overdraft();
  });
}

}  // namespace vezuz_izev
