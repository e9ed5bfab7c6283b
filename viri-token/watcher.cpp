#include "viri-token/watcher.hpp"

#include <winscard.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace vezuz_izev {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// A reader by this name stands for the list of readers itself.
constexpr char READER_LIST[] = "\\\\?PnP?\\Notification";
constexpr std::size_t MOST_READERS =
    PCSCLITE_MAX_READERS_CONTEXTS;  // that the daemon has, and tells of at once
constexpr auto BETWEEN_CANCELLATIONS = milliseconds(2);

constexpr DWORD EVENT_COUNT_SHIFT = 16;

std::vector<SCARD_READERSTATE> states_of(const std::vector<std::string>& readers) {
  std::vector<SCARD_READERSTATE> states;
  for (const std::string& reader : readers) states.push_back({.szReader = reader.c_str()});
  return states;
}

std::vector<CardInPort> cards_told_by(const std::vector<SCARD_READERSTATE>& states) {
  std::vector<CardInPort> cards;
  for (const SCARD_READERSTATE& state : states)
    if ((state.dwEventState & SCARD_STATE_PRESENT) != 0)
      cards.push_back({.port = state.szReader,
                       .atr = {state.rgbAtr, state.rgbAtr + state.cbAtr},
                       .insertions_and_removals =
                           static_cast<unsigned>(state.dwEventState >> EVENT_COUNT_SHIFT) & 0xFFFF});
  return cards;
}

}  // namespace

TokenResult<std::vector<CardInPort>> cards_in_readers(const PcscContext& context,
                                                      const std::optional<std::string>& reader,
                                                      const std::vector<CardInPort>& seen) {
  while (true) {
    const auto readers = select_pcsc_readers(context, reader);
    if (!readers) return pass_on(readers);
    auto states = states_of(*readers);
    for (SCARD_READERSTATE& state : states)
      for (const CardInPort& card : seen)
        if (card.atr.empty() && card.port == state.szReader)
          state.dwCurrentState =
              SCARD_STATE_IGNORE | SCARD_STATE_PRESENT | card.insertions_and_removals << EVENT_COUNT_SHIFT;
    const LONG outcome = SCardGetStatusChange(context.handle(), 0, states.data(), states.size());
    for (SCARD_READERSTATE& state : states)
      if ((state.dwCurrentState & SCARD_STATE_IGNORE) != 0) state.dwEventState = state.dwCurrentState;
    const bool all_were_ignored = outcome == SCARD_E_TIMEOUT;
    if (outcome == SCARD_S_SUCCESS || all_were_ignored) return cards_told_by(states);
    const bool one_went_meanwhile = outcome == SCARD_E_UNKNOWN_READER;
    if (!one_went_meanwhile) return pcsc_failure("SCardGetStatusChange", outcome);
  }
}

// What the caller's thread does; `cancel` touches only the part below the mutex.
struct ReaderWatcher::State {
  PcscStatus look(milliseconds patience);
  bool renew_readers();
  long wait_for_readers(milliseconds patience);
  PcscStatus without_service(milliseconds patience);

  std::optional<PcscStatus> told;
  std::optional<PcscContext> context;
  std::vector<std::string> readers;
  std::vector<SCARD_READERSTATE> states;  // one for each reader, and one for their list

  std::mutex mutex;
  std::condition_variable changed;
  bool cancelled = false;
  bool waiting = false;
};

// The daemon wakes us also when other programs use the card, and when nothing has changed that we tell.
PcscStatus ReaderWatcher::State::look(milliseconds patience) {
  if (!context) {
    auto established = establish_pcsc_context();
    if (!established) return without_service(patience);
    context.emplace(std::move(*established));
    states.clear();
  }
  if (!renew_readers()) return without_service(patience);

  const long outcome = wait_for_readers(patience);
  const bool list_is_outdated = outcome == SCARD_E_UNKNOWN_READER;
  if (outcome != SCARD_S_SUCCESS && outcome != SCARD_E_TIMEOUT && outcome != SCARD_E_CANCELLED &&
      !list_is_outdated)
    return without_service(patience);

  for (SCARD_READERSTATE& state : states) state.dwCurrentState = state.dwEventState;
  return {.service_running = true, .cards = cards_told_by(states)};
}

// False when the daemon has gone.
bool ReaderWatcher::State::renew_readers() {
  auto listed = select_pcsc_readers(*context);
  if (!listed) return false;
  if (*listed == readers && !states.empty()) return true;
  readers = std::move(*listed);
  states = states_of(readers);
  const bool more_may_come = readers.size() < MOST_READERS;
  if (more_may_come) states.push_back({.szReader = READER_LIST});
  return true;
}

long ReaderWatcher::State::wait_for_readers(milliseconds patience) {
  {
    std::lock_guard lock(mutex);
    if (cancelled) return SCARD_E_CANCELLED;
    waiting = true;
  }
  const long outcome = SCardGetStatusChange(context->handle(), static_cast<DWORD>(patience.count()),
                                            states.data(), states.size());
  {
    std::lock_guard lock(mutex);
    waiting = false;
  }
  changed.notify_all();
  return outcome;
}

// Told at once; after that there is nothing to wait for but time.
PcscStatus ReaderWatcher::State::without_service(milliseconds patience) {
  context.reset();
  const bool is_news = !told || told->service_running;
  std::unique_lock lock(mutex);
  if (!is_news) changed.wait_for(lock, patience, [this] { return cancelled; });
  return {};
}

ReaderWatcher::ReaderWatcher() : state_(std::make_unique<State>()) {}
ReaderWatcher::~ReaderWatcher() = default;

std::optional<PcscStatus> ReaderWatcher::wait(milliseconds slice) {
  const auto deadline = Clock::now() + slice;
  while (!cancelled()) {
    const auto patience = std::chrono::ceil<milliseconds>(deadline - Clock::now());
    PcscStatus status = state_->look(std::max(patience, milliseconds(0)));
    if (cancelled()) break;
    if (status != state_->told) {
      state_->told = status;
      return status;
    }
    if (Clock::now() >= deadline) break;
  }
  return std::nullopt;
}

// A cancellation that comes just before the wait begins is lost, so it is repeated until the wait is over.
void ReaderWatcher::cancel() {
  std::unique_lock lock(state_->mutex);
  state_->cancelled = true;
  state_->changed.notify_all();
  while (state_->waiting) {
    SCardCancel(state_->context->handle());
    state_->changed.wait_for(lock, BETWEEN_CANCELLATIONS);
  }
}

bool ReaderWatcher::cancelled() const {
  std::lock_guard lock(state_->mutex);
  return state_->cancelled;
}

}  // namespace vezuz_izev
