#pragma once

#include "signing/confirmation.hpp"

namespace vezuz_izev {

// Turns each "show-window" message that comes to the listening socket into a command. Returns when the socket
// is shut down.
void serve_activation(int listener, UiCommandQueue& commands);

}  // namespace vezuz_izev
