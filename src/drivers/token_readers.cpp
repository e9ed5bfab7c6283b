#include "drivers/token_readers.hpp"

#include <winscard.h>

#include <algorithm>
#include <bit>

#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

// Before a new card is read again: it may need a moment, or its answer was disturbed. One that answers and
// still cannot be read is somebody else's, who must not be disturbed any more.
constexpr std::chrono::milliseconds BETWEEN_READINGS[] = {250ms, 1s};
constexpr std::size_t MOST_WRONG_ANSWERS = 1 + std::size(BETWEEN_READINGS);

// One that stays silent is left alone after half a minute or so, until somebody misses a token.
constexpr std::size_t MOST_SILENCES = 10;

// For another program's command, or a few.
constexpr auto MOMENT = 500ms;

ViriTokenError silence() {
  return pcsc_failure("SCardTransmit", SCARD_W_UNRESPONSIVE_CARD).error();
}

bool share_a_certificate(const TokenReader& one, const TokenReader& other) {
  return std::ranges::any_of(one.certificates(), [&](const CardCertificate& certificate) {
    return other.holds(certificate.sha256_fingerprint);
  });
}

}  // namespace

// The end of a reading, however it comes.
struct TokenReader::Reading {
  std::shared_ptr<TokenReader> reader;

  ~Reading() {
    std::lock_guard lock(reader->mutex_);
    std::exchange(reader->reading_, nullptr)->fire();
  }
};

TokenReader::Use::Use(TokenReader& used) : reader(used) {
  std::lock_guard lock(reader.mutex_);
  reader.work_ = Work::waits_for_card;
  reader.work_began_ = Clock::now();
}

TokenReader::Use::~Use() {
  std::lock_guard lock(reader.mutex_);
  reader.work_ = Work::none;
}

TokenReader::TokenReader(std::shared_ptr<const CardRoad> card_road, CardInPort card_place,
                         std::chrono::nanoseconds patience)
    : road(std::move(card_road)), place(std::move(card_place)), patience_(patience) {
  const bool daemon_could_not_wake_it = !road->is_usb && place.atr.empty();
  if (!daemon_could_not_wake_it) return;
  error_ = silence();
  obstacle_ = Obstacle::silent_card;
}

std::vector<CardCertificate> TokenReader::certificates() const {
  std::lock_guard lock(mutex_);
  return certificates_.value_or(std::vector<CardCertificate>());
}

bool TokenReader::holds(const std::string& fingerprint) const {
  std::lock_guard lock(mutex_);
  return certificates_ &&
         std::ranges::count(*certificates_, fingerprint, &CardCertificate::sha256_fingerprint) > 0;
}

std::optional<TokenReader::Fault> TokenReader::fault() const {
  const ViriTokenError what_hinders = hindrance();
  std::lock_guard lock(mutex_);
  if (certificates_) return std::nullopt;
  if (error_) return Fault{*error_, reading_ || obstacle_ != Obstacle::wrong_answers};
  if (reading_) return Fault{what_hinders, true};
  return std::nullopt;
}

bool TokenReader::is_silent() const {
  std::lock_guard lock(mutex_);
  return error_ && obstacle_ == Obstacle::silent_card;
}

bool TokenReader::is_due_for_one_more_list() {
  std::lock_guard lock(mutex_);
  return std::has_single_bit(++times_missed_);
}

std::shared_ptr<Event> TokenReader::order_reading(std::shared_ptr<TokenReader> reader, bool afresh,
                                                  const asio::any_io_executor& executor) {
  std::shared_ptr<Event> end;
  {
    std::lock_guard lock(reader->mutex_);
    if (reader->reading_ || !reader->is_due(afresh)) return reader->reading_;
    end = reader->reading_ = std::make_shared<Event>();
  }
  spawn(runtime_of(executor), read_until_settled(std::make_unique<Reading>(std::move(reader))));
  return end;
}

bool TokenReader::is_due(bool afresh) const {
  const bool nobody_can_change_it = work_ == Work::signs;
  if (nobody_can_change_it) return false;
  if (certificates_) return afresh;
  switch (obstacle_) {
    case Obstacle::way_to_card:
      return true;
    case Obstacle::silent_card:
      return afresh || failures_[obstacle_] < MOST_SILENCES;
    case Obstacle::wrong_answers:
      return failures_[obstacle_] < MOST_WRONG_ANSWERS;
  }
  return false;
}

std::optional<std::chrono::milliseconds> TokenReader::pause_before_another_try() const {
  std::lock_guard lock(mutex_);
  const std::size_t failures = failures_[obstacle_];
  if (failures == 0 || failures > std::size(BETWEEN_READINGS)) return std::nullopt;
  return BETWEEN_READINGS[failures - 1];
}

Task<> TokenReader::read_until_settled(std::unique_ptr<Reading> reading) {
  const std::shared_ptr<TokenReader> reader = reading->reader;
  while (true) {
    auto turn = co_await reader->one_operation.take();
    auto read = [reader, turn = std::move(turn)] { reader->read_once(); };
    co_await run_blocking(std::move(read), Line::none);
    const auto pause = reader->pause_before_another_try();
    if (!pause) co_return;
    co_await sleep_for(*pause);
  }
}

void TokenReader::read_once() {
  const auto ports = road->open();
  const Use use(*this);
  auto card = take_card(*ports, Work::reads);
  TokenResult<std::vector<CardCertificate>> read;
  if (!card)
    read = pass_on(card);
  else if (*card)
    read = read_certificates(**card, settings::TOKEN_START_KEYS);

  std::lock_guard lock(mutex_);
  if (read) {
    certificates_ = std::move(*read);
    error_.reset();
    failures_ = {};
  } else if (!certificates_) {
    note_failure(std::move(read.error()), card.has_value());
  }
}

void TokenReader::note_failure(ViriTokenError error, bool card_was_reached) {
  using Kind = ViriTokenError::Kind;
  const bool card_spoke = card_was_reached && error.kind != Kind::pcsc && error.kind != Kind::usb;
  obstacle_ = card_spoke                                   ? Obstacle::wrong_answers
              : card_was_reached || error.card_is_silent() ? Obstacle::silent_card
                                                           : Obstacle::way_to_card;
  ++failures_[obstacle_];
  error_ = obstacle_ == Obstacle::silent_card ? silence() : std::move(error);
}

TokenResult<std::optional<HeldCard>> TokenReader::take_card(TokenPorts& ports, Work next) {
  auto card = hold_card(ports, place.port);
  std::lock_guard lock(mutex_);
  if (card) work_ = next;
  work_began_ = Clock::now();
  return card;
}

TokenResult<OpenToken> TokenReader::open_token_with(TokenPorts& ports, const std::string& fingerprint) {
  auto card = take_card(ports, Work::signs);
  if (!card) return pass_on(card);
  if (!*card) return token_failure(ViriTokenError::Kind::not_found);
  end_if_unwanted();
  auto token = open_token(std::move(**card), {fingerprint, settings::TOKEN_START_KEYS});
  if (!token && token.error().kind == ViriTokenError::Kind::not_found) {
    std::lock_guard lock(mutex_);
    certificates_.reset();
  }
  return token;
}

std::chrono::nanoseconds TokenReader::patience_left() const {
  std::lock_guard lock(mutex_);
  const bool ends_by_itself = work_ == Work::none || work_ == Work::signs;
  if (ends_by_itself) return patience_;
  return std::max<std::chrono::nanoseconds>(work_began_ + patience_ - Clock::now(), 0ns);
}

ViriTokenError TokenReader::hindrance() const {
  std::lock_guard lock(mutex_);
  const bool card_is_silent = work_ == Work::reads;
  return card_is_silent ? silence()
                        : pcsc_failure("SCardBeginTransaction", SCARD_E_SHARING_VIOLATION).error();
}

bool TokenReader::is_known_and_kept() const {
  std::lock_guard lock(mutex_);
  return certificates_ && work_ != Work::reads;
}

TokenReaders::TokenReaders(const std::vector<std::shared_ptr<const CardRoad>>& roads,
                           std::chrono::nanoseconds patience)
    : patience_(patience) {
  for (const auto& road : roads) outlooks_.push_back({road, road->open(), {}});
}

TokenResult<> TokenReaders::look_through(Outlook& outlook, Look kind) const {
  const auto cards = kind == Look::quick ? outlook.ports->look_quickly() : outlook.ports->look();
  if (!cards) return pass_on(cards);
  const auto known = std::exchange(outlook.readers, {});
  for (const CardInPort& place : *cards) {
    const auto same =
        std::ranges::find_if(known, [&](const auto& reader) { return is_same_card(reader->place, place); });
    outlook.readers.push_back(
        same == known.end() ? std::make_shared<TokenReader>(outlook.road, place, patience_) : *same);
  }
  return {};
}

CardsInSight TokenReaders::look(Look kind) {
  std::lock_guard lock(mutex_);
  CardsInSight sight;
  for (Outlook& outlook : outlooks_) {
    auto looked = look_through(outlook, kind);
    if (!looked) {
      outlook = {outlook.road, outlook.road->open(), {}};
      looked = look_through(outlook, kind);
    }
    if (!looked && &outlook == &outlooks_.front()) sight.closed_road = looked.error();
    sight.readers.insert(sight.readers.end(), outlook.readers.begin(), outlook.readers.end());
  }
  const bool is_news = sight.readers != last_.readers || sight.closed_road != last_.closed_road;
  sight.changes = last_.changes + (is_news ? 1 : 0);
  last_ = sight;
  return sight;
}

namespace {

using Look = TokenReaders::Look;

Task<CardsInSight> look_at_cards(std::shared_ptr<TokenReaders> readers, Look kind) {
  auto turn = co_await readers->one_look.take();
  auto look = [readers, kind, turn = std::move(turn)] { return readers->look(kind); };
  co_return co_await run_blocking(std::move(look), Line::none);
}

using Readers = std::vector<std::shared_ptr<TokenReader>>;
using IsWanted = std::function<bool(const Readers::value_type&)>;

// Those that are due, which it returns.
Task<Readers> read_side_by_side(Readers readers, bool afresh) {
  const auto executor = co_await asio::this_coro::executor;
  struct Reading {
    std::shared_ptr<TokenReader> reader;
    std::shared_ptr<Event> end;
    std::unique_ptr<Deadline> patience;
  };
  std::vector<Reading> readings;
  for (const auto& reader : readers)
    if (auto end = TokenReader::order_reading(reader, afresh, executor))
      readings.push_back(
          {reader, std::move(end), std::make_unique<Deadline>(executor, reader->patience_left())});
  readers.clear();
  Deadline moment(executor, MOMENT);
  for (const auto& [reader, end, patience] : readings) {
    const bool is_over = co_await first_of(*end, patience->passed(), moment.passed()) < 2;
    if (!is_over && !reader->is_known_and_kept()) co_await first_of(*end, patience->passed());
    readers.push_back(reader);
  }
  co_return readers;
}

// Each look at a silent card and each try to read it takes its time, also from the others where a driver
// serves one reader after the other. So this is left to the watcher, unless what is wanted is missing, and a
// list orders it only now and then.
Task<CardsInSight> read_cards_for(IsWanted is_wanted, std::shared_ptr<TokenReaders> readers, bool afresh) {
  CardsInSight sight = co_await look_at_cards(readers, Look::quick);
  Readers silent, others;
  for (const auto& reader : sight.readers) (reader->is_silent() ? silent : others).push_back(reader);
  const Readers read = co_await read_side_by_side(others, afresh);

  if (std::ranges::none_of(sight.readers, is_wanted)) {
    sight = co_await look_at_cards(readers, Look::whole);
    Readers left = sight.readers;
    std::erase_if(left, [&](const auto& reader) { return std::ranges::count(read, reader) > 0; });
    co_await read_side_by_side(left, afresh);
  } else {
    for (const auto& reader : silent)
      if (!afresh || reader->is_due_for_one_more_list())
        TokenReader::order_reading(reader, afresh, co_await asio::this_coro::executor);
  }

  // Of a card that was read now, another reader was known to hold the certificate: it has moved.
  const auto has_moved = [&](const auto& reader) {
    return std::ranges::any_of(sight.readers, [&](const auto& other) {
      return other != reader && share_a_certificate(*reader, *other);
    });
  };
  if (!afresh && std::ranges::any_of(read, has_moved))
    co_return co_await read_cards_for(std::move(is_wanted), readers, true);
  co_return sight;
}

}  // namespace

Task<CardsInSight> read_cards(std::shared_ptr<TokenReaders> readers, bool afresh) {
  const auto holds_any = [](const auto& reader) { return !reader->certificates().empty(); };
  return read_cards_for(holds_any, std::move(readers), afresh);
}

Task<CardsInSight> find_card(std::shared_ptr<TokenReaders> readers, std::string fingerprint) {
  const auto holds_it = [fingerprint = std::move(fingerprint)](const auto& reader) {
    return reader->holds(fingerprint);
  };
  CardsInSight sight = co_await look_at_cards(readers, Look::quick);
  if (std::ranges::count_if(sight.readers, holds_it) != 1)
    sight = co_await read_cards_for(holds_it, readers, true);
  co_return sight;
}

}  // namespace vezuz_izev
