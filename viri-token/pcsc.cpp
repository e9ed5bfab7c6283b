#include "viri-token/pcsc.hpp"

#include <winscard.h>

#include <utility>

#include "viri-token/watcher.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t LONGEST_ANSWER = 0x10000 + 2;
constexpr int MOST_RESETS = 20;

class PcscConnection : public CardConnection {
 public:
  PcscConnection(SCARDHANDLE card, DWORD protocol) : card_(card), protocol_(protocol) {}
  ~PcscConnection() override { [[maybe_unused]] const auto ignored = disconnect(); }

  const Bytes& atr() const override { return atr_; }

  TokenResult<> read_atr() {
    Bytes atr(MAX_ATR_SIZE);
    DWORD size = 0;
    const LONG outcome = despite_resets([&] {
      size = atr.size();
      return SCardStatus(card_, nullptr, nullptr, nullptr, nullptr, atr.data(), &size);
    });
    if (outcome != SCARD_S_SUCCESS) return pcsc_failure("SCardStatus", outcome);
    if (size == 0) return protocol_failure("SCardStatus returned an empty ATR");
    atr.resize(size);
    atr_ = std::move(atr);
    return {};
  }

  TokenResult<Bytes> transmit(ByteView command) override {
    if (!connected_) return protocol_failure("PC/SC connection is closed");
    Bytes answer(LONGEST_ANSWER);
    DWORD size = 0;
    const auto send = [&] {
      const SCARD_IO_REQUEST* protocol = protocol_ == SCARD_PROTOCOL_T0 ? SCARD_PCI_T0 : SCARD_PCI_T1;
      size = answer.size();
      return SCardTransmit(card_, protocol, command.data(), command.size(), nullptr, answer.data(), &size);
    };
    LONG outcome = send();
    // The daemon forgets the protocol when it resets the card for another program. Nothing was sent then.
    if (outcome == SCARD_E_PROTO_MISMATCH && reconnect() == SCARD_S_SUCCESS) outcome = send();
    if (outcome != SCARD_S_SUCCESS) return pcsc_failure("SCardTransmit", outcome);
    const bool card_has_gone = size < 2;  // some reader drivers know no other way to say so
    if (card_has_gone) return pcsc_failure("SCardTransmit", SCARD_E_NOT_TRANSACTED);
    answer.resize(size);
    return answer;
  }

  TokenResult<> begin_transaction() override {
    if (!connected_) return protocol_failure("PC/SC connection is closed");
    const LONG outcome = despite_resets([this] { return SCardBeginTransaction(card_); });
    if (outcome != SCARD_S_SUCCESS) return pcsc_failure("SCardBeginTransaction", outcome);
    in_transaction_ = true;
    return {};
  }

  void leave_reset() override { ending_ = SCARD_RESET_CARD; }

  void end_transaction() override {
    if (!std::exchange(in_transaction_, false)) return;
    if (SCardEndTransaction(card_, ending_) == SCARD_S_SUCCESS) ending_ = SCARD_LEAVE_CARD;
  }

  TokenResult<> disconnect() override {
    if (!std::exchange(connected_, false)) return {};
    end_transaction();
    const LONG outcome = SCardDisconnect(card_, ending_);
    if (outcome != SCARD_S_SUCCESS) return pcsc_failure("SCardDisconnect", outcome);
    return {};
  }

 private:
  // Other programs reset the card when they are done with it. The daemon tells each of us once, in place of
  // an answer.
  template <class Call>
  LONG despite_resets(Call call) {
    LONG outcome = call();
    for (int i = 0; outcome == SCARD_W_RESET_CARD && i < MOST_RESETS; ++i) {
      outcome = reconnect();
      if (outcome == SCARD_S_SUCCESS) outcome = call();
    }
    return outcome;
  }

  LONG reconnect() {
    return SCardReconnect(card_, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1, SCARD_LEAVE_CARD,
                          &protocol_);
  }

  SCARDHANDLE card_;
  DWORD protocol_;
  Bytes atr_;
  DWORD ending_ = SCARD_LEAVE_CARD;  // how the card must still be left
  bool connected_ = true;
  bool in_transaction_ = false;
};

class PcscPorts : public TokenPorts {
 public:
  explicit PcscPorts(std::optional<std::string> reader) : reader_(std::move(reader)) {}

  TokenResult<std::vector<CardInPort>> look() override {
    seen_.clear();
    return look_quickly();
  }

  TokenResult<std::vector<CardInPort>> look_quickly() override {
    if (const auto reached = reach_daemon(); !reached) return pass_on(reached);
    auto cards = cards_in_readers(*context_, reader_, seen_);
    const auto is_other_kind = [](const CardInPort& card) {
      return !card.atr.empty() && !is_epass2003_atr(card.atr);
    };
    if (cards && !reader_) std::erase_if(*cards, is_other_kind);
    if (cards) seen_ = *cards;
    return cards;
  }

  TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& reader) override {
    if (const auto reached = reach_daemon(); !reached) return pass_on(reached);
    return connect_pcsc_card(*context_, reader);
  }

  bool is_named() const override { return reader_.has_value(); }

 private:
  TokenResult<> reach_daemon() {
    if (context_) return {};
    auto context = establish_pcsc_context();
    if (!context) return pass_on(context);
    context_.emplace(std::move(*context));
    return {};
  }

  const std::optional<std::string> reader_;
  std::optional<PcscContext> context_;
  std::vector<CardInPort> seen_;
};

}  // namespace

PcscContext::PcscContext(PcscContext&& other) noexcept : handle_(std::exchange(other.handle_, 0)) {}

PcscContext& PcscContext::operator=(PcscContext&& other) noexcept {
  std::swap(handle_, other.handle_);
  return *this;
}

PcscContext::~PcscContext() {
  if (handle_ != 0) SCardReleaseContext(handle_);
}

TokenResult<PcscContext> establish_pcsc_context() {
  SCARDCONTEXT handle = 0;
  const LONG outcome = SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &handle);
  if (outcome != SCARD_S_SUCCESS) return pcsc_failure("SCardEstablishContext", outcome);
  return PcscContext(handle);
}

TokenResult<std::vector<std::string>> select_pcsc_readers(const PcscContext& context,
                                                          const std::optional<std::string>& reader) {
  char* names = nullptr;
  DWORD size = SCARD_AUTOALLOCATE;
  const LONG outcome = SCardListReaders(context.handle(), nullptr, reinterpret_cast<char*>(&names), &size);
  std::vector<std::string> readers;
  if (outcome == SCARD_S_SUCCESS) {
    for (const char* name = names; *name != '\0'; name += readers.back().size() + 1)
      readers.emplace_back(name);
    SCardFreeMemory(context.handle(), names);
  } else if (outcome != SCARD_E_NO_READERS_AVAILABLE) {
    return pcsc_failure("SCardListReaders", outcome);
  }
  if (!reader) return readers;
  std::erase_if(readers, [&](const std::string& name) { return name != *reader; });
  if (readers.empty()) return protocol_failure("requested PC/SC reader was not found");
  return readers;
}

TokenResult<std::unique_ptr<CardConnection>> connect_pcsc_card(const PcscContext& context,
                                                               const std::string& reader) {
  if (reader.find('\0') != reader.npos) return protocol_failure("PC/SC reader name contains a NUL byte");
  SCARDHANDLE card = 0;
  DWORD protocol = 0;
  const LONG outcome = SCardConnect(context.handle(), reader.c_str(), SCARD_SHARE_SHARED,
                                    SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1, &card, &protocol);
  if (outcome != SCARD_S_SUCCESS) return pcsc_failure("SCardConnect", outcome);
  auto connection = std::make_unique<PcscConnection>(card, protocol);
  const auto atr = connection->read_atr();
  if (!atr) return pass_on(atr);
  return connection;
}

std::unique_ptr<TokenPorts> pcsc_ports(std::optional<std::string> reader) {
  return std::make_unique<PcscPorts>(std::move(reader));
}

}  // namespace vezuz_izev
