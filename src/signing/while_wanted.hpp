#pragma once

#include "signing/confirmation.hpp"

namespace vezuz_izev {

inline Task<> wait_for_either(TaskHandle work, std::shared_ptr<CancellationSignal> caller_gone) {
  co_await first_of(*caller_gone, work.finished());
}

// What a token does with a PIN ends as soon as the caller has gone, and not when the flow would notice: a try
// that nobody sees fail is a try lost.
template <class T>
Task<Result<T>> while_wanted(std::shared_ptr<CancellationSignal> caller_gone, Task<Result<T>> work) {
  const auto outcome = std::make_shared<std::optional<Result<T>>>();
  Task<> kept = keep_outcome<Result<T>>(std::move(work), outcome);
  auto wait = [caller_gone](TaskHandle running) { return wait_for_either(running, caller_gone); };
  co_await run_beside(std::move(kept), std::move(wait));
  if (!*outcome) co_return std::unexpected(website_disconnected_error());
  co_return std::move(**outcome);
}

}  // namespace vezuz_izev
