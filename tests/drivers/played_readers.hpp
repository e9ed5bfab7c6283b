#pragma once

#include <winscard.h>

#include <condition_variable>

#include "drivers/token_readers.hpp"
#include "tests/support/software-token/software_ccid.hpp"

namespace vezuz_izev::testing {

// Readers as the PC/SC daemon shows them, and what another program does with their cards.
class PlayedReaders {
 public:
  enum class OtherProgram { absent, in_transaction, alone_with_the_card };

  ~PlayedReaders() {
    for (auto& [name, reader] : readers_) let(name, OtherProgram::absent);
  }

  void insert(const std::string& name, SoftwareCard& card) {
    std::lock_guard lock(mutex_);
    readers_[name].card = &card;
    ++readers_[name].insertions_and_removals;
  }
  void remove(const std::string& name) {
    std::lock_guard lock(mutex_);
    readers_[name].card = nullptr;
    ++readers_[name].insertions_and_removals;
    changed_.notify_all();
  }
  void renew(const std::string& name, SoftwareCard& card) {  // what stands on the card, while it stays in
    std::lock_guard lock(mutex_);
    readers_[name].card = &card;
  }
  void let(const std::string& name, OtherProgram program) {
    std::lock_guard lock(mutex_);
    readers_[name].program = program;
    changed_.notify_all();
  }
  int connections(const std::string& name) {
    std::lock_guard lock(mutex_);
    return readers_[name].connections;
  }

  std::shared_ptr<const CardRoad> road() {
    return std::make_shared<CardRoad>([this] { return std::make_unique<Ports>(*this); });
  }

 private:
  struct Reader {
    SoftwareCard* card = nullptr;
    unsigned insertions_and_removals = 0;
    OtherProgram program = OtherProgram::absent;
    int connections = 0;
  };

  struct Ports final : TokenPorts {
    explicit Ports(PlayedReaders& all) : readers(all) {}
    TokenResult<std::vector<CardInPort>> look() override { return readers.cards(); }
    TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& name) override {
      return readers.connect(name);
    }
    PlayedReaders& readers;
  };

  std::vector<CardInPort> cards() {
    std::lock_guard lock(mutex_);
    std::vector<CardInPort> cards;
    for (const auto& [name, reader] : readers_)
      if (reader.card) cards.push_back({name, reader.card->atr(), reader.insertions_and_removals});
    return cards;
  }

  TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& name) {
    std::unique_lock lock(mutex_);
    Reader& reader = readers_[name];
    ++reader.connections;
    if (reader.program == OtherProgram::alone_with_the_card)
      return pcsc_failure("SCardConnect", SCARD_E_SHARING_VIOLATION);
    changed_.wait(lock, [&] { return !reader.card || reader.program != OtherProgram::in_transaction; });
    if (!reader.card) return pcsc_failure("SCardConnect", SCARD_E_NO_SMARTCARD);
    return connect_ccid_card(std::make_unique<SoftwareCcid>(*reader.card, SoftwareCcid::Habits()), {});
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<std::string, Reader> readers_;
};

}  // namespace vezuz_izev::testing
