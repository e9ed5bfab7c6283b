#pragma once

#include "async/async.hpp"

// Any page reaches our ports, on as many connections as it likes. So all large messages of the process, HTTP
// and WebSocket, share one budget, from their first bytes until their handlers let go, and so do the replies.
// When it is used up, readers wait in line for as long as it takes. Only a peer that keeps us waiting, with a
// message unfinished or a reply unread, loses its connection then. One message or reply at a time may go
// beyond, whatever its size, so that there is always one that gets done. Those whom a person knows have a
// second budget, out of strangers' reach.
namespace vezuz_izev {

// A handler's texts and decoded documents come on top, four to five times as much.
constexpr std::size_t MESSAGE_BUDGET = 96 << 20;

class ByteStream;

// The other end of one connection.
struct Peer {
  using Time = std::chrono::steady_clock::time_point;
  static constexpr Time NEVER = Time::max();

  explicit Peer(std::shared_ptr<ByteStream> used) : stream(std::move(used)) {}

  const std::shared_ptr<ByteStream> stream;     // its reader's alone
  std::function<void()> drop;                   // ends the connection; called on any thread
  std::atomic<Time> reply_due = NEVER;          // by when it should have read what it is being sent
  std::atomic<std::size_t> small_messages = 0;  // the price of those that it holds outside the budget
  std::atomic<std::size_t> large_messages = 0;  // and inside
};

class MessageBudget;

// One message's share of the budget, given back when this is destroyed. A small message takes none, and so
// does not wait, unless small ones are piling up by the thousand and its peer has more than a few.
class MessageClaim {
 public:
  explicit MessageClaim(std::shared_ptr<Peer> peer) : peer_(std::move(peer)) {}
  MessageClaim(const MessageClaim&) = delete;
  MessageClaim& operator=(const MessageClaim&) = delete;
  ~MessageClaim();

  // Pays for bytes that were read, and waits until there is room for them. False when the peer has left or
  // was dropped. In what may be read as JSON, each possible value has its price.
  Task<bool> add(std::size_t bytes, std::string_view json);

  // The message is whole: from now on nobody waits for its peer.
  void finish();

 private:
  friend class MessageBudget;
  friend class Writing;

  bool passes_as_small(std::size_t price);
  void set_small_price(std::size_t price);

  const std::shared_ptr<Peer> peer_;
  std::size_t bytes_ = 0, values_ = 0, small_price_ = 0;
  MessageBudget* budget_ = nullptr;
  Event dropped_;
};

// What a peer is being sent, until it has left. A peer that does not read its reply also keeps the handler,
// and so its message, from finishing.
class Writing {
 public:
  Writing(const std::shared_ptr<Peer>& peer, const asio::any_io_executor& executor, std::size_t size);
  Writing(const Writing&) = delete;
  Writing& operator=(const Writing&) = delete;
  ~Writing() { claim_.peer_->reply_due = Peer::NEVER; }

 private:
  MessageClaim claim_;
  std::optional<asio::steady_timer> patience_;
};

}  // namespace vezuz_izev
