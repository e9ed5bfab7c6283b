#pragma once

#include "integrations/pkcs11/pkcs11.hpp"
#include "signing/token_choice.hpp"
#include "tests/support/signing_setup.hpp"

namespace vezuz_izev::testing {

// The agent's bridge on a free port, with its key in `folder`, before a token in memory and a scripted
// person.
struct RunningBridge : SigningSetup {
  explicit RunningBridge(const std::filesystem::path& folder, BridgeLimits limits = {})
      : server(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(),
               pkcs11_bridge_rules(runtime.executor(), folder / "client.sqlite", service, limits).value()) {
    notice_tokens();
  }

  // What the agent's monitor does when a token comes or goes.
  void notice_tokens() { runtime.run(refresh_token_list(*service)).value(); }

  std::vector<SigningRequestRecord> history() { return service->store->list_recent_requests(99).value(); }

  Runtime runtime;
  HttpServer server;
};

}  // namespace vezuz_izev::testing
