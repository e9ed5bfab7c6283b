#pragma once

#include <atomic>

#include "foundation/bytes.hpp"

namespace vezuz_izev::testing {

// What a reader sees of any card.
class PlayedCard {
 public:
  virtual ~PlayedCard() = default;
  virtual Bytes atr() const = 0;                 // empty when it does not wake up
  virtual void reset() = 0;                      // as power off and on
  virtual Bytes transmit(ByteView command) = 0;  // the answer with its status word
};

// A card of another kind, such as an identity card. Its program logs in once, and is thrown off by whoever
// resets the card.
class OtherCard final : public PlayedCard {
 public:
  Bytes atr() const override { return {0x3B, 0x80, 0x80, 0x01, 0x01}; }
  void reset() override { is_logged_in_ = false; }
  Bytes transmit(ByteView command) override {
    constexpr std::uint8_t LOG_IN = 0x20;
    if (command.size() > 1 && command[1] == LOG_IN) is_logged_in_ = true;
    return is_logged_in_ ? Bytes{0x90, 0x00} : Bytes{0x69, 0x82};
  }

 private:
  std::atomic<bool> is_logged_in_ = false;
};

}  // namespace vezuz_izev::testing
