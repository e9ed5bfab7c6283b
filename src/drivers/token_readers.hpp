#pragma once

#include <array>
#include <functional>

#include "async/turns.hpp"
#include "viri-token/viri_token.hpp"

// The readers that hold a token, each with what is known of it. Whoever asks says what they want to know;
// here, and nowhere else, is decided which cards are read for it, and which are waited for.
//
// What is known of a card ends when it is pulled out, when it turns out to hold something else, and with the
// daemon that told of its reader. Another card's coming and going ends nothing. And nobody is told "no" from
// what is known: readers that lose power together may come back under each other's names, unseen.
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
              std::chrono::nanoseconds patience);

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
  bool is_silent() const;              // it has not answered yet, and may be in the wrong way round

  // Whether a list that lacks this silent card is worth another try. Each call counts as a list, and the next
  // try takes twice as many, so that whoever asks for ever hardly touches the card.
  bool is_due_for_one_more_list();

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
  enum Obstacle : std::uint8_t { way_to_card, silent_card, wrong_answers };  // that a reading may meet

  static Task<> read_until_settled(std::unique_ptr<Reading> reading);
  void read_once();
  void note_failure(ViriTokenError error, bool card_was_reached);
  bool is_due(bool afresh) const;
  std::optional<std::chrono::milliseconds> pause_before_another_try() const;
  TokenResult<std::optional<HeldCard>> take_card(TokenPorts& ports, Work next);
  TokenResult<OpenToken> open_token_with(TokenPorts& ports, const std::string& fingerprint);

  const std::chrono::nanoseconds patience_;
  mutable std::mutex mutex_;
  std::optional<std::vector<CardCertificate>> certificates_;

  // As long as nothing is known.
  std::optional<ViriTokenError> error_;
  Obstacle obstacle_ = Obstacle::way_to_card;
  std::array<std::size_t, 3> failures_{};  // at each obstacle; others, met in between, take none away
  std::size_t times_missed_ = 0;

  std::shared_ptr<Event> reading_;  // under way
  Work work_ = Work::none;
  Clock::time_point work_began_;
};

// What is to be seen without touching a card.
struct CardsInSight {
  std::vector<std::shared_ptr<TokenReader>> readers;  // in the system's order
  std::optional<ViriTokenError> closed_road;          // why the first road cannot be taken
  std::uint64_t changes = 0;                          // another number once a card came, went or was swapped
};

class TokenReaders {
 public:
  TokenReaders(const std::vector<std::shared_ptr<const CardRoad>>& roads, std::chrono::nanoseconds patience);

  Turns one_look;  // for tasks, so that they wait without threads

  // Blocks for a moment. A whole look takes half a second where a card is silent; a quick one tells of that
  // card as it was.
  enum class Look : std::uint8_t { whole, quick };
  CardsInSight look(Look kind);

 private:
  // What is seen through these ports lasts no longer than they do.
  struct Outlook {
    std::shared_ptr<const CardRoad> road;
    std::unique_ptr<TokenPorts> ports;
    std::vector<std::shared_ptr<TokenReader>> readers;
  };
  TokenResult<> look_through(Outlook& outlook, Look kind) const;

  const std::chrono::nanoseconds patience_;
  std::mutex mutex_;
  std::vector<Outlook> outlooks_;
  CardsInSight last_;
};

// Looks, and reads side by side the cards that are due. One that takes too long holds up nobody, nor does a
// silent one beside a token: its reading goes on, and the next who asks finds the outcome.
Task<CardsInSight> read_cards(std::shared_ptr<TokenReaders> readers, bool afresh);

// For one certificate. What is known is enough when it names one reader; before anybody hears "none" or
// "several", all are read.
Task<CardsInSight> find_card(std::shared_ptr<TokenReaders> readers, std::string fingerprint);

}  // namespace vezuz_izev
