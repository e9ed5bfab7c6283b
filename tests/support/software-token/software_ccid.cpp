#include "tests/support/software-token/software_ccid.hpp"

#include <algorithm>
#include <cerrno>
#include <utility>

namespace vezuz_izev::testing {
namespace {

constexpr std::size_t HEADER_SIZE = 10;
constexpr std::uint8_t LONGEST_BLOCK = 254;
constexpr std::uint8_t CARD_IS_SILENT = 0xFE;  // the only reason that it ever gives for a failure

Bytes sealed_block(std::uint8_t control, ByteView data) {
  Bytes block = joined({Bytes{0x00, control, static_cast<std::uint8_t>(data.size())}, data});
  std::uint8_t check = 0;
  for (const std::uint8_t byte : block) check ^= byte;
  block.push_back(check);
  return block;
}

class SoftwarePorts : public TokenPorts {
 public:
  SoftwarePorts(std::vector<SoftwareCard*> cards, SoftwareCcid::Habits habits)
      : cards_(std::move(cards)), habits_(std::move(habits)) {}

  TokenResult<std::vector<CardInPort>> look() override {
    std::vector<CardInPort> places;
    for (std::size_t i = 0; i < cards_.size(); ++i) {
      const auto number_of_this_card = static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(cards_[i]));
      places.push_back({.port = std::to_string(i), .insertions_and_removals = number_of_this_card});
    }
    return places;
  }

  TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& port) override {
    return connect_ccid_card(std::make_unique<SoftwareCcid>(*cards_[std::stoul(port)], habits_),
                             habits_.descriptor);
  }

 private:
  const std::vector<SoftwareCard*> cards_;
  const SoftwareCcid::Habits habits_;
};

}  // namespace

TokenResult<> SoftwareCcid::write(ByteView message) {
  sequence_ = message[6];
  const ByteView data = message.subspan(HEADER_SIZE);
  switch (message[0]) {
    case 0x62:
      card_.reset();
      answer(0x80, card_.atr(), habits_.is_empty ? 0x42 : card_.atr().empty() ? 0x41 : 0x00);
      return {};
    case 0x63:
      card_.reset();
      answer(0x81, {}, 0x01);
      return {};
    case 0x6F:
      break;
    default:
      answer(0x81, {}, 0x40);
      return {};
  }

  const std::uint8_t part = message[8];
  if (part == 0x10) {
    answer_part();
    return {};
  }
  command_ = joined({command_, data});
  const bool more_follows = part == 0x01 || part == 0x03;
  if (more_follows) {
    answer(0x80, {}, 0, 0x10);
    return {};
  }
  const Bytes command = std::exchange(command_, {});
  const bool takes_blocks = habits_.descriptor.exchange == CcidDescriptor::Exchange::blocks;
  rest_ = takes_blocks ? serve_block(command) : card_.transmit(command);
  first_part_ = true;
  answer_part();
  return {};
}

TokenResult<Bytes> SoftwareCcid::read(std::size_t longest, std::chrono::milliseconds) {
  if (answers_.empty()) return usb_failure("USBDEVFS_BULK", ETIMEDOUT);
  Bytes message = std::move(answers_.front());
  answers_.pop_front();
  if (message.size() > longest) return usb_failure("USBDEVFS_BULK", EOVERFLOW);
  return message;
}

void SoftwareCcid::answer(std::uint8_t type, ByteView data, std::uint8_t status, std::uint8_t chain) {
  const auto message = [&](std::uint8_t message_status, ByteView content) {
    const auto low = static_cast<std::uint8_t>(content.size());
    const auto high = static_cast<std::uint8_t>(content.size() >> 8);
    Bytes whole =
        joined({Bytes{type, low, high, 0, 0, 0, sequence_, message_status, CARD_IS_SILENT, chain}, content});
    if (habits_.on_wire) habits_.on_wire(whole);
    return whole;
  };
  for (int i = 0; i < habits_.time_extensions; ++i) answers_.push_back(message(0x80, {}));
  answers_.push_back(message(status, data));
}

void SoftwareCcid::answer_part() {
  const std::size_t longest = habits_.descriptor.longest_message - HEADER_SIZE;
  const std::size_t size = std::min(rest_.size(), longest);
  const Bytes part(rest_.begin(), rest_.begin() + static_cast<std::ptrdiff_t>(size));
  rest_.erase(rest_.begin(), rest_.begin() + static_cast<std::ptrdiff_t>(size));
  const bool is_last = rest_.empty();
  const std::uint8_t chain = first_part_ ? (is_last ? 0x00 : 0x01) : (is_last ? 0x02 : 0x03);
  first_part_ = false;
  answer(0x80, part, 0, chain);
}

// The card's side of the block protocol.
Bytes SoftwareCcid::serve_block(ByteView block) {
  const std::uint8_t control = block[1];
  const ByteView data = block.subspan(3, block[2]);
  const bool is_size_request = control == 0xC1;
  if (is_size_request) return sealed_block(0xE1, data);

  const bool is_data = (control & 0x80) == 0;
  if (is_data) {
    command_in_blocks_ = joined({command_in_blocks_, data});
    const bool more_follows = (control & 0x20) != 0;
    if (more_follows) return sealed_block((control & 0x40) != 0 ? 0x80 : 0x90, {});
    answer_in_blocks_ = card_.transmit(std::exchange(command_in_blocks_, {}));
  }
  const std::size_t size = std::min<std::size_t>(answer_in_blocks_.size(), LONGEST_BLOCK);
  const Bytes part(answer_in_blocks_.begin(), answer_in_blocks_.begin() + static_cast<std::ptrdiff_t>(size));
  answer_in_blocks_.erase(answer_in_blocks_.begin(),
                          answer_in_blocks_.begin() + static_cast<std::ptrdiff_t>(size));
  const auto own =
      static_cast<std::uint8_t>((card_number_ ? 0x40 : 0) | (answer_in_blocks_.empty() ? 0 : 0x20));
  card_number_ = !card_number_;
  return sealed_block(own, part);
}

std::unique_ptr<TokenPorts> software_ports(std::vector<SoftwareCard*> cards, SoftwareCcid::Habits habits) {
  return std::make_unique<SoftwarePorts>(std::move(cards), std::move(habits));
}

}  // namespace vezuz_izev::testing
