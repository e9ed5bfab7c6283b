#pragma once

#include "net/server.hpp"
#include "signing/service.hpp"

// The agent's own API for web pages: health, and a WebSocket that lists tokens and has digests and PDFs
// signed.
namespace vezuz_izev {

struct MainApiLimits {
  Milliseconds upload_wait = std::chrono::seconds(30);  // from "upload_ready" to the document
};

// What the main API's listener serves, over TLS or plain.
ListenerRules main_api_rules(std::shared_ptr<SigningService> service, MainApiLimits limits = {});

}  // namespace vezuz_izev
