#pragma once

#include "integrations/minvoice/hub/state.hpp"

namespace vezuz_izev::minvoice {

enum class SessionStart { fresh, resumed };

// The WebSocket transport. Its end changes nothing: commands go on, and their answers wait for the page's
// next socket or poll.
Task<> run_minvoice_ws_session(HubPage page, SessionStart start, WebSocket socket);

}  // namespace vezuz_izev::minvoice
