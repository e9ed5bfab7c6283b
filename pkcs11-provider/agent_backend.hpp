#pragma once

#include "pkcs11-provider/backend.hpp"

namespace vezuz_izev::pkcs11_provider {

// Leaves the tokens to the running agent, whose window confirms each signature. The PIN crosses encrypted and
// is not kept here; a signature is handed on only when it verifies under the token's certificate.
class AgentBackend final : public TokenBackend {
 public:
  explicit AgentBackend(SteadyClock clock = steady_time);

  BackendResult<std::vector<BackendToken>> list_tokens() override { return token_cache_.recent_list(); }
  BackendResult<std::unique_ptr<BackendSession>> login(const std::string& token_id, SecretText pin) override;

 private:
  SteadyClock clock_;
  TokenListCache token_cache_;
};

}  // namespace vezuz_izev::pkcs11_provider
