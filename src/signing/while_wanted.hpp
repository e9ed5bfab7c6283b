#pragma once

#include "signing/confirmation.hpp"

namespace vezuz_izev {

inline Task<bool> wait_for_either(std::shared_ptr<CancellationSignal> caller_gone, TaskHandle work) {
  co_await first_of(*caller_gone, work.finished());
  co_return true;  // what was signed is signed, whoever has gone
}

// Work that ends as soon as the caller has gone, and not when the flow would notice. Of what a token does
// with a PIN, a try that nobody sees fail is a try lost.
template <class T>
Task<Result<T>> while_wanted(std::shared_ptr<CancellationSignal> caller_gone, Task<Result<T>> work) {
  auto outcome = co_await run_watched<Result<T>>(std::move(work),
                                                 std::bind_front(wait_for_either, std::move(caller_gone)));
  if (!outcome) co_return std::unexpected(website_disconnected_error());
  co_return std::move(*outcome);
}

}  // namespace vezuz_izev
