#include "viri-token/ccid_transport.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>

#include "viri-token/block_protocol.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

// The header: type, four bytes of length (little-endian), slot, sequence number, three bytes of the type's
// own.
constexpr std::size_t HEADER_SIZE = 10;
constexpr std::size_t STATUS_AT = 7;
constexpr std::size_t ERROR_AT = 8;
constexpr std::size_t CHAIN_AT = 9;

constexpr std::uint8_t POWER_ON = 0x62;
constexpr std::uint8_t POWER_OFF = 0x63;
constexpr std::uint8_t TRANSFER = 0x6F;
constexpr std::uint8_t DATA = 0x80;         // answers to power on and transfer
constexpr std::uint8_t SLOT_STATUS = 0x81;  // answer to power off

constexpr std::uint8_t CARD_MASK = 0x03;
constexpr std::uint8_t NO_CARD = 0x02;
constexpr std::uint8_t COMMAND_MASK = 0xC0;
constexpr std::uint8_t COMMAND_FAILED = 0x40;
constexpr std::uint8_t TIME_EXTENSION = 0x80;
constexpr std::uint8_t CARD_IS_SILENT = 0xFE;

// A command or answer that is longer than a message comes in parts.
constexpr std::uint8_t WHOLE = 0x00;
constexpr std::uint8_t BEGINS = 0x01;
constexpr std::uint8_t ENDS = 0x02;
constexpr std::uint8_t GOES_ON = 0x03;
constexpr std::uint8_t SEND_ME_MORE = 0x10;

constexpr std::size_t LONGEST_SHORT_COMMAND = 261;
constexpr std::size_t LONGEST_ANSWER = 0x10000 + 2;

// A signature takes a second or two. What takes longer than this has gone wrong, however often the card asks
// for time.
constexpr auto PATIENCE = 5s;
constexpr auto LONGEST_COMMAND = 60s;
constexpr int MOST_MESSAGES = 200;

class CcidConnection : public CardConnection {
 public:
  CcidConnection(std::unique_ptr<BulkPipe> pipe, const CcidDescriptor& descriptor)
      : pipe_(std::move(pipe)),
        descriptor_(descriptor),
        longest_part_(descriptor.longest_message - HEADER_SIZE),
        blocks_([this](ByteView block) { return transfer(block); }) {}
  ~CcidConnection() override { [[maybe_unused]] const auto ignored = disconnect(); }

  TokenResult<> power_on() {
    auto answer = exchange(POWER_ON, 0, {}, DATA);
    if (!answer) return pass_on(answer);
    atr_ = std::move(answer->data);
    if (atr_.empty()) return protocol_failure("USB token returned an empty ATR");
    connected_ = true;
    if (descriptor_.exchange == CcidDescriptor::Exchange::blocks) return blocks_.start(atr_);
    return {};
  }

  const Bytes& atr() const override { return atr_; }

  TokenResult<Bytes> transmit(ByteView command) override {
    if (!connected_) return protocol_failure("USB connection is closed");
    switch (descriptor_.exchange) {
      case CcidDescriptor::Exchange::blocks:
        return blocks_.transmit(command);
      case CcidDescriptor::Exchange::all_commands:
        return transfer(command);
      case CcidDescriptor::Exchange::short_commands:
        break;
    }
    if (command.size() > LONGEST_SHORT_COMMAND)
      return token_failure(ViriTokenError::Kind::unsupported_token,
                           "USB reader does not take extended commands");
    return transfer(command);
  }

  TokenResult<> begin_transaction() override { return {}; }
  void leave_reset() override {}  // it is powered off anyway
  void end_transaction() override {}

  TokenResult<> disconnect() override {
    if (!std::exchange(connected_, false)) return {};
    const auto answer = exchange(POWER_OFF, 0, {}, SLOT_STATUS);
    if (!answer) return pass_on(answer);
    return {};
  }

 private:
  struct Answer {
    Bytes data;
    std::uint8_t chain = WHOLE;
  };

  TokenResult<Bytes> transfer(ByteView command) {
    std::uint8_t part_kind = command.size() <= longest_part_ ? WHOLE : BEGINS;
    while (part_kind == BEGINS || part_kind == GOES_ON) {
      const auto answer = exchange(TRANSFER, part_kind, command.first(longest_part_), DATA);
      if (!answer) return pass_on(answer);
      if (answer->chain != SEND_ME_MORE) return protocol_failure("USB reader did not take the whole command");
      command = command.subspan(longest_part_);
      part_kind = command.size() <= longest_part_ ? ENDS : GOES_ON;
    }
    auto answer = exchange(TRANSFER, part_kind, command, DATA);
    if (!answer) return pass_on(answer);
    Bytes whole = std::move(answer->data);
    while (answer->chain == BEGINS || answer->chain == GOES_ON) {
      answer = exchange(TRANSFER, SEND_ME_MORE, {}, DATA);
      if (!answer) return pass_on(answer);
      whole.insert(whole.end(), answer->data.begin(), answer->data.end());
      if (answer->data.empty() || whole.size() > LONGEST_ANSWER)
        return protocol_failure("USB answer does not end");
    }
    return whole;
  }

  // One message there and one back. `parameter` is the low byte of what the type has of its own.
  TokenResult<Answer> exchange(std::uint8_t type, std::uint8_t parameter, ByteView data,
                               std::uint8_t answer_type) {
    const std::uint8_t sequence = sequence_++;
    const auto size = static_cast<std::uint32_t>(data.size());
    const Bytes header{type,
                       static_cast<std::uint8_t>(size),
                       static_cast<std::uint8_t>(size >> 8),
                       static_cast<std::uint8_t>(size >> 16),
                       0,
                       0,
                       sequence,
                       0,
                       parameter,
                       0};
    const auto written = pipe_->write(joined({header, data}));
    if (!written) return pass_on(written);

    const auto deadline = std::chrono::steady_clock::now() + LONGEST_COMMAND;
    for (int i = 0; i < MOST_MESSAGES && std::chrono::steady_clock::now() < deadline; ++i) {
      const auto message = pipe_->read(descriptor_.longest_message, PATIENCE);
      if (!message) return pass_on(message);
      if (message->size() < HEADER_SIZE) return protocol_failure("USB answer is too short");
      const ByteView answer = *message;
      const bool late_answer_to_an_earlier_command = answer[6] != sequence;
      const std::uint8_t status = answer[STATUS_AT];
      if (late_answer_to_an_earlier_command || (status & COMMAND_MASK) == TIME_EXTENSION) continue;

      if ((status & CARD_MASK) == NO_CARD) return usb_failure("CCID exchange", ENOMEDIUM);
      const bool failed = (status & COMMAND_MASK) == COMMAND_FAILED;
      if (failed && answer[ERROR_AT] == CARD_IS_SILENT) return usb_failure("CCID exchange", ETIMEDOUT);
      if (failed) return protocol_failure(fmt::format("USB reader reported error {:02X}", answer[ERROR_AT]));
      const std::size_t told =
          answer[1] | answer[2] << 8 | answer[3] << 16 | static_cast<std::size_t>(answer[4]) << 24;
      if (answer[0] != answer_type || told != answer.size() - HEADER_SIZE)
        return protocol_failure("USB answer is malformed");
      return Answer{copy_bytes(answer.subspan(HEADER_SIZE)), answer[CHAIN_AT]};
    }
    return protocol_failure("USB token did not finish its command in time");
  }

  std::unique_ptr<BulkPipe> pipe_;
  const CcidDescriptor descriptor_;
  const std::size_t longest_part_;
  BlockProtocol blocks_;
  Bytes atr_;
  std::uint8_t sequence_ = 0;
  bool connected_ = false;
};

std::uint32_t little_endian(ByteView four_bytes) {
  return static_cast<std::uint32_t>(four_bytes[0] | four_bytes[1] << 8 | four_bytes[2] << 16) |
         static_cast<std::uint32_t>(four_bytes[3]) << 24;
}

}  // namespace

std::optional<CcidDescriptor> CcidDescriptor::parse(ByteView descriptor) {
  constexpr std::size_t SIZE = 54;
  constexpr std::size_t FEATURES_AT = 40;
  constexpr std::size_t LONGEST_MESSAGE_AT = 44;
  constexpr std::uint32_t TAKES_SHORT_COMMANDS = 0x00020000;
  constexpr std::uint32_t TAKES_ALL_COMMANDS = 0x00040000;
  constexpr std::uint32_t SMALLEST = HEADER_SIZE + LONGEST_SHORT_COMMAND;
  constexpr std::uint32_t LARGEST = 0x4000;

  if (descriptor.size() < SIZE) return std::nullopt;
  const std::uint32_t features = little_endian(descriptor.subspan(FEATURES_AT));
  const std::uint32_t longest = little_endian(descriptor.subspan(LONGEST_MESSAGE_AT));
  const auto exchange = (features & TAKES_ALL_COMMANDS) != 0     ? Exchange::all_commands
                        : (features & TAKES_SHORT_COMMANDS) != 0 ? Exchange::short_commands
                                                                 : Exchange::blocks;
  return CcidDescriptor{exchange, std::clamp(longest, SMALLEST, LARGEST)};
}

TokenResult<std::unique_ptr<CardConnection>> connect_ccid_card(std::unique_ptr<BulkPipe> pipe,
                                                               const CcidDescriptor& descriptor) {
  auto connection = std::make_unique<CcidConnection>(std::move(pipe), descriptor);
  const auto powered = connection->power_on();
  if (!powered) return pass_on(powered);
  return connection;
}

}  // namespace vezuz_izev
