#pragma once

#include <chrono>

#include "viri-token/connection.hpp"

// The USB smart-card class (CCID): how a reader, or a token that is its own reader, carries commands in bulk
// messages.
namespace vezuz_izev {

// The device's two bulk endpoints. One message a call.
class BulkPipe {
 public:
  virtual ~BulkPipe() = default;
  virtual TokenResult<> write(ByteView message) = 0;
  virtual TokenResult<Bytes> read(std::size_t longest, std::chrono::milliseconds patience) = 0;
};

// What the device's class descriptor says of it.
struct CcidDescriptor {
  enum class Exchange { blocks, short_commands, all_commands };  // what it takes from us at a time

  Exchange exchange = Exchange::all_commands;
  std::size_t longest_message = 271;

  static std::optional<CcidDescriptor> parse(ByteView descriptor);
};

// Powers the card on. The pipe is ours alone, so a transaction costs nothing; disconnecting powers the card
// off.
TokenResult<std::unique_ptr<CardConnection>> connect_ccid_card(std::unique_ptr<BulkPipe> pipe,
                                                               const CcidDescriptor& descriptor);

}  // namespace vezuz_izev
