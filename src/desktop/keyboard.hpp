#pragma once

#include <SDL_events.h>

#include <optional>

#include "desktop/keystroke.hpp"

namespace vezuz_izev {

// To be called once. SDL takes a key that is pressed twice within 2 ms for one that is held, and from behind
// a busy compositor all keys come in one moment. X11 tells them apart.
void tell_held_keys_apart();

// What a key press or typed text means; nothing for a key without a task. The event's copy of the text is
// wiped.
std::optional<Keystroke> read_keystroke(SDL_Event& event);

}  // namespace vezuz_izev
