#pragma once

#include <deque>

#include "tests/support/software-token/software_card.hpp"
#include "viri-token/ccid_transport.hpp"

namespace vezuz_izev::testing {

// A USB token's own end of the bulk pipe.
class SoftwareCcid : public BulkPipe {
 public:
  struct Habits {
    CcidDescriptor descriptor;
    bool is_empty = false;
    int time_extensions = 0;                   // asked for before each answer
    std::function<void(Bytes&)> on_wire = {};  // damages each message
  };

  SoftwareCcid(SoftwareCard& card, Habits habits) : card_(card), habits_(std::move(habits)) {}

  TokenResult<> write(ByteView message) override;
  TokenResult<Bytes> read(std::size_t longest, std::chrono::milliseconds patience) override;

 private:
  void answer(std::uint8_t type, ByteView data, std::uint8_t status = 0, std::uint8_t chain = 0);
  void answer_part();
  Bytes serve_block(ByteView block);

  SoftwareCard& card_;
  const Habits habits_;
  std::uint8_t sequence_ = 0;
  std::deque<Bytes> answers_;

  // Both are cut into messages, and, for readers that leave it to the host, into blocks before that.
  Bytes command_;  // as far as it has come
  Bytes rest_;     // of the answer, as far as it has not gone
  bool first_part_ = true;
  Bytes command_in_blocks_;
  Bytes answer_in_blocks_;
  bool card_number_ = false;
};

// Ports with a token in each, as if all were plugged in.
std::unique_ptr<TokenPorts> software_ports(std::vector<SoftwareCard*> cards,
                                           SoftwareCcid::Habits habits = {});

}  // namespace vezuz_izev::testing
