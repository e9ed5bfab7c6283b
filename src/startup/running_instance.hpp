#pragma once

#include <cstdint>

namespace vezuz_izev {

enum class RunningInstance {
  none,  // could be reached
  shows_its_window,
  another_users,  // all people of a machine share its ports, so there is no place for a second agent
};

// Asks an agent that runs already to bring its window forward. It takes two seconds at most.
RunningInstance show_running_instance(std::uint16_t port = 20004);

}  // namespace vezuz_izev
