#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "foundation/bytes.hpp"
#include "viri-token/error.hpp"

namespace vezuz_izev {

// A card in reach, over PC/SC or straight over USB. The destructor ends what was begun and drops every error.
class CardConnection {
 public:
  virtual ~CardConnection() = default;

  virtual const Bytes& atr() const = 0;
  virtual TokenResult<Bytes> transmit(ByteView command) = 0;  // the answer's data and its two status bytes

  // Keeps every other program off the card. Waits while one of them does the same, however long that is.
  virtual TokenResult<> begin_transaction() = 0;

  // From here on the card bears traces of us, such as a verified PIN. So it will be reset in the same step
  // that lets the next program in; otherwise it is left as it is.
  virtual void leave_reset() = 0;
  virtual void end_transaction() = 0;
  virtual TokenResult<> disconnect() = 0;  // also ends the transaction; nothing can be sent afterwards
};

// The transaction lasts as long as this.
class CardTransaction {
 public:
  explicit CardTransaction(CardConnection& connection) : connection_(&connection) {}
  CardTransaction(CardTransaction&& other) noexcept : connection_(other.connection_) {
    other.connection_ = nullptr;
  }
  CardTransaction& operator=(CardTransaction&&) = delete;
  ~CardTransaction() { end(); }

  void end() {
    if (auto* connection = std::exchange(connection_, nullptr)) connection->end_transaction();
  }

 private:
  CardConnection* connection_;
};

TokenResult<CardTransaction> begin_card_transaction(CardConnection& connection);
TokenResult<> disconnect_card_session(CardConnection& connection);

// Tells the token's family by the card's first words.
bool is_epass2003_atr(ByteView atr);

// A reader or USB device with a card in it, as it is known without touching the card.
struct CardInPort {
  std::string port;
  Bytes atr;                             // empty as long as only the card itself could tell it
  unsigned insertions_and_removals = 0;  // tells a card that was swapped between two looks

  bool operator==(const CardInPort&) const = default;
};

// Whether a card that was seen before is still in its port. One that does not wake up when it is put in has
// no ATR until somebody connects to it.
bool is_same_card(const CardInPort& before, const CardInPort& now);

// Where tokens are looked for: the PC/SC readers, or the USB devices.
class TokenPorts {
 public:
  virtual ~TokenPorts() = default;

  // The cards that may be tokens, in the system's order of their ports. Those that are known to be others are
  // other programs' business and left out. `connect` takes a port that was seen last. After an error, what
  // was seen before means nothing any more: the next daemon deals ports and counts anew.
  virtual TokenResult<std::vector<CardInPort>> look() = 0;
  virtual TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& port) = 0;

  // Where a look at a silent card takes long, such cards are told as they were last seen.
  virtual TokenResult<std::vector<CardInPort>> look_quickly() { return look(); }

  // One port was asked for by name, so whatever keeps it from being read is an error and not passed over.
  virtual bool is_named() const { return false; }
};

}  // namespace vezuz_izev
