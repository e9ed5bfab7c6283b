#pragma once

#include "signing/service.hpp"
#include "tests/support/scripted_user.hpp"
#include "tests/support/software_backend.hpp"

namespace vezuz_izev::testing {

// A signing service with a state in memory, a person who approves with the right PIN, and one token plugged
// in. Declare it before the runtime whose tasks use it.
struct SigningSetup {
  static constexpr std::string_view PIN = "24681357";

  explicit SigningSetup(const std::filesystem::path& state = ":memory:") {
    service->store = SignerStore::open(state).value();
    service->backend = backend;
    service->pdf_backend = backend;
    service->ui = user;
  }

  std::shared_ptr<ScriptedUser> user = std::make_shared<ScriptedUser>(std::string(PIN));
  std::shared_ptr<SoftwareBackend> backend = std::make_shared<SoftwareBackend>(PIN);
  std::shared_ptr<SigningService> service = std::make_shared<SigningService>();
  TokenCertificateEntry token = backend->plug_in(make_identity());
};

}  // namespace vezuz_izev::testing
