#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "viri-token/pcsc.hpp"

namespace vezuz_izev {

// The cards in all readers, or in the one named. The daemon knows them: no card is touched, and one that
// another program keeps is told like any other. The PC/SC library sleeps 0.4 seconds whenever it is asked for
// a card that has not woken up; those that were `seen` so are told as they were.
TokenResult<std::vector<CardInPort>> cards_in_readers(const PcscContext& context,
                                                      const std::optional<std::string>& reader = {},
                                                      const std::vector<CardInPort>& seen = {});

struct PcscStatus {
  bool service_running = false;  // the PC/SC daemon answers
  std::vector<CardInPort> cards;

  bool operator==(const PcscStatus&) const = default;
};

// Sees cards and the PC/SC daemon itself come and go. It has no thread: the caller's thread waits in it,
// slice by slice.
//
//   while (!watcher.cancelled())
//     if (const auto status = watcher.wait()) ...
class ReaderWatcher {
 public:
  ReaderWatcher();
  ~ReaderWatcher();

  // Waits for at most one slice. Gives the new state of things when it is not the one given last (the first
  // call always gives one), nothing when the slice passed quietly. A daemon that is absent also costs a whole
  // slice.
  std::optional<PcscStatus> wait(std::chrono::milliseconds slice = std::chrono::milliseconds(500));

  // From any thread. Ends the running wait at once, and every later one.
  void cancel();
  bool cancelled() const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace vezuz_izev
