#pragma once

#include "integrations/minvoice/hub/state.hpp"

namespace vezuz_izev::minvoice {

enum class SessionStart { fresh, resumed };

// The WebSocket transport. Its end changes nothing for a page that comes back: commands go on, and their
// answers wait for its next socket or poll.
Task<> run_minvoice_ws_session(HubPage page, SessionStart start, WebSocket socket);

}  // namespace vezuz_izev::minvoice
