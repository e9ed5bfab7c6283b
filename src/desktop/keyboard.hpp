#pragma once

#include <SDL_events.h>

#include <optional>

#include "desktop/keystroke.hpp"

namespace vezuz_izev {

// What a key press or typed text means; nothing for a key without a task. The event's copy of the text is
// wiped.
std::optional<Keystroke> read_keystroke(SDL_Event& event);

}  // namespace vezuz_izev
