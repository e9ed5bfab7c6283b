#pragma once

#include "pkcs11-provider/backend.hpp"
#include "viri-token/pcsc.hpp"

namespace vezuz_izev::pkcs11_provider {

bool standalone_mode_is_set();  // VEZUZ_IZEV_PKCS11_STANDALONE is exactly "1" at this moment

// Speaks to the token itself and offers one at most: of the certificates that VIRI issued, the one whose
// identifier sorts first. The card is reset after each operation, so a session keeps its PIN.
class StandaloneBackend final : public TokenBackend {
 public:
  using OpenPorts = std::function<std::unique_ptr<TokenPorts>()>;

  explicit StandaloneBackend(
      OpenPorts open_ports = [] { return pcsc_ports(); }, SteadyClock clock = steady_time);

  BackendResult<std::vector<BackendToken>> list_tokens() override { return token_cache_.recent_list(); }
  BackendResult<std::unique_ptr<BackendSession>> login(const std::string& token_id, SecretText pin) override;

 private:
  OpenPorts open_ports_;
  TokenListCache token_cache_;
};

bool viri_issuer_filter(const DistinguishedName& issuer);

}  // namespace vezuz_izev::pkcs11_provider
