#pragma once

#include <filesystem>

#include "net/server.hpp"
#include "signing/service.hpp"

// The agent's end of the bridge to the PKCS#11 module: it lists tokens, holds the PIN of a login, and has the
// person confirm each signature. Only who can read the agent's key file is heard.
namespace vezuz_izev {

struct BridgeLimits {
  std::chrono::seconds lease_lifetime = std::chrono::hours(8);
  Milliseconds lease_sweep_interval = std::chrono::seconds(60);  // an expired lease keeps its PIN no longer
  SteadyClock clock = steady_time;
};

// What the bridge's listener serves. The key file stands beside the state database; it is made when it is
// missing, and one that cannot be used is an error and never replaced. Leases end with the last copy of the
// rules.
Result<ListenerRules> pkcs11_bridge_rules(const asio::any_io_executor& executor,
                                          const std::filesystem::path& state_path,
                                          std::shared_ptr<SigningService> service, BridgeLimits limits = {});

}  // namespace vezuz_izev
