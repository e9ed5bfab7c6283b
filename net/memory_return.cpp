#include "net/memory_return.hpp"

#include <malloc.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace vezuz_izev {
namespace {

constexpr auto DELAY = std::chrono::seconds(3);  // handlers whose peers have gone may take two to end

std::atomic<std::size_t> unanswered_calls = 0;

// On a thread of its own: it takes too long for a worker, and its callers are destructors, which cannot wait.
void trim_until_quiet() {
  std::size_t answered = 0;
  do {
    answered = unanswered_calls;
    std::this_thread::sleep_for(DELAY);
    malloc_trim(0);
  } while ((unanswered_calls -= answered) != 0);
}

}  // namespace

void return_free_memory_soon() {
  if (unanswered_calls++ != 0) return;
  try {
    std::thread(trim_until_quiet).detach();
  } catch (const std::system_error&) {
    unanswered_calls = 0;  // the next call tries again
  }
}

}  // namespace vezuz_izev
