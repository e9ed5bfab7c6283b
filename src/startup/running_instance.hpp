#pragma once

#include <cstdint>

namespace vezuz_izev {

// Asks an agent that runs already to bring its window forward. False where none could be reached; it takes
// two seconds at most.
bool show_running_instance(std::uint16_t port = 20004);

}  // namespace vezuz_izev
