#pragma once

#include <functional>

#include "foundation/bytes.hpp"
#include "viri-token/error.hpp"

namespace vezuz_izev {

// The block protocol T=1 (ISO/IEC 7816-3), for readers that leave it to the host. It cuts commands into
// blocks and puts answers together. Over USB nothing is lost on the way, so a damaged block is an error and
// is not asked for again.
class BlockProtocol {
 public:
  using Transfer = std::function<TokenResult<Bytes>(ByteView block)>;

  explicit BlockProtocol(Transfer transfer) : transfer_(std::move(transfer)) {}

  TokenResult<> start(ByteView atr);  // agrees with the card on the longest blocks
  TokenResult<Bytes> transmit(ByteView command);

 private:
  struct Block {
    std::uint8_t control;
    Bytes data;
  };
  TokenResult<Block> exchange(std::uint8_t control, ByteView data);

  Transfer transfer_;
  std::size_t longest_block_ = 32;
  bool our_number_ = false;
  bool card_number_ = false;
};

}  // namespace vezuz_izev
