#pragma once

#include <filesystem>
#include <fstream>
#include <string>

#include "tests/support/waiting.hpp"

namespace vezuz_izev::testing {

// Whether the thread with that folder under /proc comes to rest: it then passes 1.5 s without waking.
inline bool falls_asleep(const std::filesystem::path& thread) {
  const auto wakings = [&thread] {
    std::ifstream status(thread / "status");
    long count = -1;
    for (std::string word; status >> word;)
      if (word == "voluntary_ctxt_switches:") status >> count;
    return count;
  };
  return wait_until([&] {
    const long before = wakings();
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    return before >= 0 && wakings() == before;
  });
}

}  // namespace vezuz_izev::testing
