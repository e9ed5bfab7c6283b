#include "drivers/token_readers.hpp"

#include <winscard.h>

#include <algorithm>

#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

// Before a new card is read again: it may need a moment, or its answer was disturbed. One that answers and
// still cannot be read is somebody else's, who must not be disturbed any more.
constexpr std::chrono::milliseconds BETWEEN_READINGS[] = {250ms, 1s};
constexpr std::size_t MOST_FAILURES = 1 + std::size(BETWEEN_READINGS);

// For another program's command, or a few.
constexpr auto MOMENT = 500ms;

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
  if (error_) return Fault{*error_, reading_ || !card_answered_};
  if (reading_) return Fault{what_hinders, true};
  return std::nullopt;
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
  const bool is_not_for_us = !certificates_ && card_answered_ && failures_ >= MOST_FAILURES;
  if (nobody_can_change_it || is_not_for_us) return false;
  return afresh || !certificates_ || is_outdated_;
}

std::optional<std::chrono::milliseconds> TokenReader::pause_before_another_try() const {
  std::lock_guard lock(mutex_);
  if (certificates_ || failures_ >= MOST_FAILURES) return std::nullopt;
  return BETWEEN_READINGS[failures_ - 1];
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
  is_outdated_ = false;
  card_answered_ = card.has_value();
  failures_ = read ? 0 : failures_ + 1;
  error_ = read ? std::nullopt : std::optional(read.error());
  if (read) certificates_ = std::move(*read);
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
    is_outdated_ = true;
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
  return card_is_silent ? pcsc_failure("SCardTransmit", SCARD_W_UNRESPONSIVE_CARD).error()
                        : pcsc_failure("SCardBeginTransaction", SCARD_E_SHARING_VIOLATION).error();
}

bool TokenReader::is_known_and_kept() const {
  std::lock_guard lock(mutex_);
  return certificates_ && work_ != Work::reads;
}

CardsInSight TokenReaders::look() {
  CardsInSight sight;
  std::lock_guard lock(mutex_);
  for (const auto& road : roads_) {
    const auto cards = road->open()->look();
    if (!cards && road == roads_.front()) sight.closed_road = cards.error();
    for (const CardInPort& place : cards.value_or(std::vector<CardInPort>())) {
      const auto known = std::ranges::find_if(
          known_.readers, [&](const auto& reader) { return reader->road == road && reader->place == place; });
      sight.readers.push_back(
          known == known_.readers.end() ? std::make_shared<TokenReader>(road, place, patience_) : *known);
    }
  }
  if (sight != known_) ++changes_;
  known_ = sight;
  return sight;
}

std::uint64_t TokenReaders::changes() {
  look();
  std::lock_guard lock(mutex_);
  return changes_;
}

Task<CardsInSight> look_at_cards(std::shared_ptr<TokenReaders> readers) {
  auto turn = co_await readers->one_look.take();
  auto look = [readers, turn = std::move(turn)] { return readers->look(); };
  co_return co_await run_blocking(std::move(look), Line::none);
}

Task<CardsInSight> read_cards(std::shared_ptr<TokenReaders> readers, bool afresh) {
  const auto executor = co_await asio::this_coro::executor;
  CardsInSight sight = co_await look_at_cards(std::move(readers));
  struct Reading {
    std::shared_ptr<TokenReader> reader;
    std::shared_ptr<Event> end;
    std::unique_ptr<Deadline> patience;
  };
  std::vector<Reading> readings;
  for (const auto& reader : sight.readers)
    if (auto end = TokenReader::order_reading(reader, afresh, executor))
      readings.push_back(
          {reader, std::move(end), std::make_unique<Deadline>(executor, reader->patience_left())});
  Deadline moment(executor, MOMENT);
  for (const auto& [reader, end, patience] : readings) {
    const bool is_over = co_await first_of(*end, patience->passed(), moment.passed()) < 2;
    if (!is_over && !reader->is_known_and_kept()) co_await first_of(*end, patience->passed());
  }
  co_return sight;
}

}  // namespace vezuz_izev
