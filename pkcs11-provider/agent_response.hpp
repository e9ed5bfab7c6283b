#pragma once

#include "pkcs11-provider/backend.hpp"

// Any program can listen on the agent's port while the agent is away. So a reply is believed only in one
// narrow form, and only with the proof that it answers our request.
namespace vezuz_izev::pkcs11_provider {

struct AgentResponse {
  std::uint16_t status = 0;
  std::string body;
};

BackendResult<AgentResponse> parse_agent_response(std::string_view raw, std::string_view key_text,
                                                  std::string_view nonce);

// By the code in the body; the status plays no part.
BackendError map_agent_error(const AgentResponse& response);

}  // namespace vezuz_izev::pkcs11_provider
