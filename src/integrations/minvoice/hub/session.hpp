#pragma once

#include "integrations/minvoice/hub/state.hpp"

namespace vezuz_izev::minvoice {

enum class SessionStart { fresh, resumed };

// The WebSocket transport. A page that soon comes back loses nothing by its end: commands go on or begin
// anew, and their answers wait for its next socket or poll.
Task<> run_minvoice_ws_session(HubPage page, SessionStart start, WebSocket socket);

}  // namespace vezuz_izev::minvoice
