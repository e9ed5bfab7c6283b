#pragma once

#include <functional>

#include "async/turns.hpp"
#include "viri-token/viri_token.hpp"

// The readers that hold a token, each with what is known of it. Here, and nowhere else, is decided when a
// card is read.
namespace vezuz_izev {

// A road to the cards: the PC/SC readers, one of them, or the USB devices.
struct CardRoad {
  std::function<std::unique_ptr<TokenPorts>()> open;
  bool is_usb = false;
};

// A card in its reader, from when it is put in until it is pulled out. Other programs use it too, so whoever
// wants it may have to wait, and some wait in vain.
class TokenReader {
 public:
  TokenReader(std::shared_ptr<const CardRoad> card_road, CardInPort card_place,
              std::chrono::nanoseconds patience)
      : road(std::move(card_road)), place(std::move(card_place)), patience_(patience) {}

  const std::shared_ptr<const CardRoad> road;
  const CardInPort place;

  // ---- What is known

  // From the last reading that went well: a later one that fails takes nothing away.
  std::vector<CardCertificate> certificates() const;
  bool holds(const std::string& fingerprint) const;

  struct Fault {
    ViriTokenError error;
    bool may_pass = false;  // without the card coming or going
  };
  std::optional<Fault> fault() const;  // why nothing is known

  // Reads the card if that is due: `afresh`, because somebody wants to know how it is now. Fires at the end;
  // all who ask meanwhile share one reading. Nothing when all is known.
  static std::shared_ptr<Event> order_reading(std::shared_ptr<TokenReader> reader, bool afresh,
                                              const asio::any_io_executor& executor);

  // ---- What is done with it

  // One operation at a time. Blocking calls are made by whoever has the turn.
  Turns one_operation;

  // Blocks while another program keeps the card; then it is ours for as long as `operation` takes. Nothing is
  // begun any more when nobody waits for it by then.
  template <class Operation, class Outcome = std::invoke_result_t<const Operation&, OpenToken&>>
  Outcome with_token(const std::string& fingerprint, const Operation& operation) {
    const auto ports = road->open();
    const Use use(*this);
    auto token = open_token_with(*ports, fingerprint);
    if (!token) return pass_on(token);
    return operation(*token);
  }

  // For whoever waits until an operation of ours is over: how much longer that makes sense, and what is in
  // the way.
  std::chrono::nanoseconds patience_left() const;
  ViriTokenError hindrance() const;

  // What is known of the card stands, and nobody looks whether it still does: others keep the card.
  bool is_known_and_kept() const;

 private:
  using Clock = std::chrono::steady_clock;

  // What an operation of ours does at the moment.
  enum class Work { none, waits_for_card, reads, signs };
  struct Use {
    explicit Use(TokenReader& reader);
    ~Use();
    TokenReader& reader;
  };
  struct Reading;

  static Task<> read_until_settled(std::unique_ptr<Reading> reading);
  void read_once();
  bool is_due(bool afresh) const;
  std::optional<std::chrono::milliseconds> pause_before_another_try() const;
  TokenResult<std::optional<HeldCard>> take_card(TokenPorts& ports, Work next);
  TokenResult<OpenToken> open_token_with(TokenPorts& ports, const std::string& fingerprint);

  const std::chrono::nanoseconds patience_;
  mutable std::mutex mutex_;
  std::optional<std::vector<CardCertificate>> certificates_;
  std::optional<ViriTokenError> error_;  // of the last reading, when it failed
  std::size_t failures_ = 0;             // since a reading went well
  bool card_answered_ = false;           // when it failed
  bool is_outdated_ = false;             // the card turned out to hold something else
  std::shared_ptr<Event> reading_;       // under way
  Work work_ = Work::none;
  Clock::time_point work_began_;
};

// What is to be seen without touching a card.
struct CardsInSight {
  std::vector<std::shared_ptr<TokenReader>> readers;  // in the system's order
  std::optional<ViriTokenError> closed_road;          // why the first road cannot be taken

  bool operator==(const CardsInSight&) const = default;  // no card came, went or was swapped
};

class TokenReaders {
 public:
  TokenReaders(std::vector<std::shared_ptr<const CardRoad>> roads, std::chrono::nanoseconds patience)
      : roads_(std::move(roads)), patience_(patience) {}

  Turns one_look;  // for tasks, so that they wait without threads

  // These block for a moment.
  CardsInSight look();
  std::uint64_t changes();  // another number once a look shows something else

 private:
  const std::vector<std::shared_ptr<const CardRoad>> roads_;
  const std::chrono::nanoseconds patience_;
  std::mutex mutex_;
  CardsInSight known_;
  std::uint64_t changes_ = 0;
};

Task<CardsInSight> look_at_cards(std::shared_ptr<TokenReaders> readers);

// Looks, and reads side by side the cards that are due. One that takes too long holds up nobody: its reading
// goes on, and the next who asks finds the outcome.
Task<CardsInSight> read_cards(std::shared_ptr<TokenReaders> readers, bool afresh);

}  // namespace vezuz_izev
