#pragma once

#include <chrono>
#include <functional>
#include <thread>

namespace vezuz_izev::testing {

// Looks again and again until `condition` holds; false when it does not in time.
inline bool wait_until(const std::function<bool()>& condition,
                       std::chrono::seconds limit = std::chrono::minutes(1)) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return true;
}

}  // namespace vezuz_izev::testing
