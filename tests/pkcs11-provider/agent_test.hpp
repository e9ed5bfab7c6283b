#pragma once

#include "tests/pkcs11-provider/application.hpp"
#include "tests/support/home.hpp"
#include "tests/support/running_bridge.hpp"

namespace vezuz_izev::pkcs11_provider {

// The real bridge, where the module will look for it.
class AgentTest : public testing::HomeTest {
 protected:
  AgentTest() {
    set("VEZUZ_IZEV_STATE_DIR", std::nullopt);
    set("VEZUZ_IZEV_PKCS11_STANDALONE", std::nullopt);
    look_at(agent.server.port());
  }

  void look_at(std::uint16_t port) {
    set("VEZUZ_IZEV_PKCS11_AGENT_ADDR", "127.0.0.1:" + std::to_string(port));
  }

  static bool is_signature(ByteView signature, ByteView certificate) {
    return Certificate::parse(certificate)
        ->verifies(DigestKind::sha256, sha256(as_bytes(Application::DATA)), signature);
  }

  static constexpr std::string_view PIN = testing::SigningSetup::PIN;
  testing::RunningBridge agent{home / ".local/state/vezuz_izev"};
  SteadyTime now;
  const SteadyClock clock = [this] { return now; };
};

}  // namespace vezuz_izev::pkcs11_provider
