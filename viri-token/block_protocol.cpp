#include "viri-token/block_protocol.hpp"

#include <algorithm>

namespace vezuz_izev {
namespace {

// A block: address, control byte, length, data, exclusive-or of all that.
constexpr std::size_t PROLOGUE_SIZE = 3;
constexpr std::uint8_t LONGEST_DATA = 254;

// Control bytes. A leading bit 0 is data, 10 an acknowledgement, 11 talk about the protocol itself.
constexpr std::uint8_t NUMBER = 0x40;
constexpr std::uint8_t MORE_FOLLOWS = 0x20;
constexpr std::uint8_t ACKNOWLEDGEMENT = 0x80;
constexpr std::uint8_t ACKNOWLEDGED_NUMBER = 0x10;
constexpr std::uint8_t PROTOCOL_TALK = 0xC0;
constexpr std::uint8_t IS_REPLY = 0x20;
constexpr std::uint8_t BLOCK_SIZE_REQUEST = 0xC1;
constexpr std::uint8_t MORE_TIME_REQUEST = 0xC3;

constexpr int MOST_REQUESTS = 200;
constexpr std::size_t LONGEST_ANSWER = 0x10000 + 2;

bool is_data(std::uint8_t control) {
  return (control & 0x80) == 0;
}
bool is_acknowledgement(std::uint8_t control) {
  return (control & 0xC0) == ACKNOWLEDGEMENT;
}

std::uint8_t check_byte(ByteView bytes) {
  std::uint8_t check = 0;
  for (const std::uint8_t byte : bytes) check ^= byte;
  return check;
}

// From the third group of interface bytes on, a group's first byte tells how much data the card takes in a
// block.
std::optional<std::uint8_t> block_size_in(ByteView atr) {
  if (atr.size() < 2) return std::nullopt;
  std::size_t at = 2;
  std::uint8_t announced = atr[1];
  for (int group = 1; at <= atr.size(); ++group) {
    const bool has_first = (announced & 0x10) != 0;
    if (group >= 3 && has_first && at < atr.size()) return atr[at];
    at += static_cast<std::size_t>(has_first) + ((announced & 0x20) != 0) + ((announced & 0x40) != 0);
    if ((announced & 0x80) == 0 || at >= atr.size()) return std::nullopt;
    announced = atr[at++];
  }
  return std::nullopt;
}

}  // namespace

TokenResult<BlockProtocol::Block> BlockProtocol::exchange(std::uint8_t control, ByteView data) {
  Bytes block{0x00, control, static_cast<std::uint8_t>(data.size())};
  block.insert(block.end(), data.begin(), data.end());
  for (int i = 0; i < MOST_REQUESTS; ++i) {
    block.push_back(check_byte(block));
    const auto answer = transfer_(block);
    if (!answer) return pass_on(answer);
    const bool is_whole = answer->size() > PROLOGUE_SIZE &&
                          answer->size() == PROLOGUE_SIZE + 1 + (*answer)[2] && check_byte(*answer) == 0;
    if (!is_whole) return protocol_failure("token sent a damaged block");
    const std::uint8_t answer_control = (*answer)[1];
    Bytes answer_data(answer->begin() + PROLOGUE_SIZE, answer->end() - 1);

    const bool is_request =
        (answer_control & PROTOCOL_TALK) == PROTOCOL_TALK && (answer_control & IS_REPLY) == 0;
    if (!is_request) return Block{answer_control, std::move(answer_data)};
    if (answer_control != MORE_TIME_REQUEST && answer_control != BLOCK_SIZE_REQUEST)
      return protocol_failure("token broke off its answer");
    if (answer_data.size() != 1) return protocol_failure("token sent a damaged block");
    if (answer_control == BLOCK_SIZE_REQUEST)
      longest_block_ = std::clamp<std::size_t>(answer_data[0], 1, LONGEST_DATA);
    block = {0x00, static_cast<std::uint8_t>(answer_control | IS_REPLY), 1, answer_data[0]};
  }
  return protocol_failure("USB token did not finish its command in time");
}

TokenResult<> BlockProtocol::start(ByteView atr) {
  longest_block_ = std::clamp<std::size_t>(block_size_in(atr).value_or(32), 1, LONGEST_DATA);
  our_number_ = card_number_ = false;
  const auto agreed = exchange(BLOCK_SIZE_REQUEST, Bytes{LONGEST_DATA});
  if (!agreed) return pass_on(agreed);
  if (agreed->control != (BLOCK_SIZE_REQUEST | IS_REPLY))
    return protocol_failure("token refused the block protocol");
  return {};
}

TokenResult<Bytes> BlockProtocol::transmit(ByteView command) {
  TokenResult<Block> answer = protocol_failure("nothing to send");
  while (!command.empty()) {
    const ByteView part = command.first(std::min(command.size(), longest_block_));
    command = command.subspan(part.size());
    const auto control =
        static_cast<std::uint8_t>((our_number_ ? NUMBER : 0) | (command.empty() ? 0 : MORE_FOLLOWS));
    our_number_ = !our_number_;
    answer = exchange(control, part);
    if (!answer) return pass_on(answer);
    const std::uint8_t expected = ACKNOWLEDGEMENT | (our_number_ ? ACKNOWLEDGED_NUMBER : 0);
    if (!command.empty() && answer->control != expected)
      return protocol_failure("token did not take the whole command");
  }

  Bytes whole;
  while (answer && is_data(answer->control)) {
    if (((answer->control & NUMBER) != 0) != card_number_)
      return protocol_failure("token sent a block twice");
    card_number_ = !card_number_;
    whole.insert(whole.end(), answer->data.begin(), answer->data.end());
    if ((answer->control & MORE_FOLLOWS) == 0) return whole;
    if (answer->data.empty() || whole.size() > LONGEST_ANSWER)
      return protocol_failure("USB answer does not end");
    answer = exchange(ACKNOWLEDGEMENT | (card_number_ ? ACKNOWLEDGED_NUMBER : 0), {});
  }
  if (!answer) return pass_on(answer);
  return protocol_failure(is_acknowledgement(answer->control) ? "token did not understand a block"
                                                              : "token sent an unexpected block");
}

}  // namespace vezuz_izev
