#pragma once

#include <SDL_events.h>

#include "desktop/approval_queue.hpp"

namespace vezuz_izev {

// Gives a key press or typed text to the dialog on screen, past every buffer that would keep a copy of the
// PIN.
void type_into_dialog(ApprovalQueue& approvals, SDL_Event& event);

}  // namespace vezuz_izev
