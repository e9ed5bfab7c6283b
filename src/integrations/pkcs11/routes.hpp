#pragma once

#include "integrations/pkcs11/leases.hpp"
#include "integrations/pkcs11/replies.hpp"

// What the bridge does for a caller who has proven himself.
namespace vezuz_izev::pkcs11 {

// All of it outlives the handler.
struct BridgeCall {
  SigningService& service;
  const AgentKey& key;
  LeaseStore& leases;
  std::string_view body;
  const std::shared_ptr<CancellationSignal>& caller_gone;
};

Task<Reply> handle_bridge_tokens(BridgeCall call);

// The module leaves the token to the agent.
Task<Reply> handle_bridge_login(BridgeCall call);
Task<Reply> handle_bridge_sign(BridgeCall call);
Task<Reply> handle_bridge_logout(BridgeCall call);

// The module drives the token itself.
Task<Reply> handle_bridge_prepare(BridgeCall call);
Task<Reply> handle_bridge_complete(BridgeCall call);

}  // namespace vezuz_izev::pkcs11
