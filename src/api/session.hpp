#pragma once

#include "api/api.hpp"
#include "net/websocket.hpp"

namespace vezuz_izev::api {

// One page's connection, from its greeting to its end. It serves one request at a time; what else the page
// sends meanwhile is answered and not queued.
Task<> run_api_websocket_session(WebSocket socket, std::optional<std::string> origin_header,
                                 std::shared_ptr<SigningService> service, MainApiLimits limits);

}  // namespace vezuz_izev::api
