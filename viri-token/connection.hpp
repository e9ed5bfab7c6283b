#pragma once

#include <memory>
#include <utility>

#include "foundation/bytes.hpp"
#include "viri-token/error.hpp"

namespace vezuz_izev {

// A card in reach, over PC/SC or straight over USB. The destructor ends what was begun, resets the card, so
// that no verified PIN stays behind, and drops every error.
class CardConnection {
 public:
  virtual ~CardConnection() = default;

  virtual const Bytes& atr() const = 0;
  virtual TokenResult<Bytes> transmit(ByteView command) = 0;  // the answer's data and its two status bytes

  virtual TokenResult<> begin_transaction() = 0;  // keeps every other program off the card
  virtual void end_transaction() = 0;             // leaves the card as it is
  virtual TokenResult<> disconnect() = 0;         // resets the card; nothing can be sent afterwards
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

// Where tokens are looked for: the PC/SC readers, or the USB devices.
class TokenPorts {
 public:
  virtual ~TokenPorts() = default;

  // Names of readers or devices, in the system's order. `connect` takes one that was listed last.
  virtual TokenResult<std::vector<std::string>> list() = 0;
  virtual TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& port) = 0;

  // One port was asked for by name, so whatever keeps it from being read is an error and not passed over.
  virtual bool is_named() const { return false; }
};

}  // namespace vezuz_izev
