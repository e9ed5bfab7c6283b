#pragma once

#include "foundation/time.hpp"

namespace vezuz_izev::remote {

// Every time that the two machines tell each other.
using UnixSeconds = std::int64_t;

inline UnixSeconds unix_seconds(UtcTime time) {
  return std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
}

}  // namespace vezuz_izev::remote
