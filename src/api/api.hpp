#pragma once

#include "net/server.hpp"
#include "signing/service.hpp"
#include "verification/verification.hpp"

// The agent's own API for web pages: health, the verification of certificates, and a WebSocket that lists
// tokens and has digests and PDFs signed.
namespace vezuz_izev {

struct MainApiLimits {
  Milliseconds upload_wait = std::chrono::seconds(30);  // from "upload_ready" to the document
  Milliseconds verification = std::chrono::seconds(25);
};

// What the main API's listener serves, over TLS or plain.
ListenerRules main_api_rules(std::shared_ptr<SigningService> service, MainApiLimits limits = {},
                             std::shared_ptr<CertificateVerifier> verifier = load_system_trust_store());

}  // namespace vezuz_izev
