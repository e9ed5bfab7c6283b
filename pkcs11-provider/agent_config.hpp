#pragma once

#include "pkcs11-provider/backend.hpp"

namespace vezuz_izev::pkcs11_provider {

// Where the agent listens, and the key that only its user can read.
struct AgentConfig {
  std::uint16_t port = 0;  // on 127.0.0.1
  SecretText key_text;
};

// From VEZUZ_IZEV_PKCS11_AGENT_ADDR and the key file in VEZUZ_IZEV_STATE_DIR, or else the agent's defaults;
// read anew each time. Refuses a key that others could read, and any address but this machine's.
BackendResult<AgentConfig> load_agent_config();

}  // namespace vezuz_izev::pkcs11_provider
