#pragma once

#include "pkcs11-provider/agent_config.hpp"
#include "pkcs11-provider/pkcs11_provider.hpp"

// The agent's window and history for a signature that this process makes itself. Only digests cross.
namespace vezuz_izev::pkcs11_provider {

struct SigningConfirmation {
  std::string signing_request_id;
  AgentConfig agent_config;
};

// Waits for the person; a refusal is `cancelled`.
BackendResult<SigningConfirmation> confirm_signing_prepare(const SignOperation& operation, ByteView data);

// Tries three times and then gives up in silence: the signature stands whether or not the agent hears of it.
void confirm_signing_complete(const SigningConfirmation& confirmation, const BackendResult<Bytes>& signature);

}  // namespace vezuz_izev::pkcs11_provider
