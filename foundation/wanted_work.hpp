#pragma once

#include <stop_token>

// Whoever asked for long work may have left before its end. The thread that does it knows, so that no loop
// has to be handed a signal.
namespace vezuz_izev {

// How such work ends: by unwinding, as a cancelled task does. Never catch it and go on; it is no
// std::exception, so that nobody does in passing.
struct WorkUnwanted {};

// Cheap enough for every turn of a loop.
bool work_is_unwanted();
void end_if_unwanted();  // throws WorkUnwanted

// For whoever begins the work: until this is destroyed, what runs on this thread is wanted no longer than
// `gone` is silent.
class WantedWork {
 public:
  explicit WantedWork(std::stop_token gone);
  WantedWork(const WantedWork&) = delete;
  WantedWork& operator=(const WantedWork&) = delete;
  ~WantedWork();

 private:
  const std::stop_token gone_;
  const std::stop_token* const outer_;
};

}  // namespace vezuz_izev
