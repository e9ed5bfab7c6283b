#include <stdlib.h>

#include "benchmarks/beside.hpp"
#include "pkcs11-provider/pkcs11_provider.hpp"
#include "tests/support/running_bridge.hpp"

// What the module and the bridge add to a signature, beside the RSA operation of a token in memory. A real
// token needs hundreds of times as long for that.
namespace vezuz_izev::pkcs11_provider {
namespace {

// The bridge takes 1024 requests a minute.
constexpr int SIGNATURES = 500;

std::filesystem::path new_state_directory() {
  std::string pattern = std::filesystem::temp_directory_path() / "pkcs11-benchmark-XXXXXX";
  return mkdtemp(pattern.data());
}

void sign_through_the_agent(benchmark::State& state) {
  const auto directory = new_state_directory();
  testing::RunningBridge agent(directory);
  setenv("VEZUZ_IZEV_STATE_DIR", directory.c_str(), 1);
  setenv("VEZUZ_IZEV_PKCS11_AGENT_ADDR", ("127.0.0.1:" + std::to_string(agent.server.port())).c_str(), 1);

  Module module;
  CK_SESSION_HANDLE session = 0;
  module.initialize(nullptr);
  module.open_session(derive_slot_id(agent.token.token_id), CKF_SERIAL_SESSION, &session);
  module.login(session, CKU_USER, as_bytes(agent.PIN).data(), agent.PIN.size());

  const Bytes data(1024, 'x');
  const testing::Identity identity = testing::make_identity();
  const auto sign = [&] {
    const CK_MECHANISM mechanism{.mechanism = CKM_SHA256_RSA_PKCS};
    CK_BYTE signature[256];
    CK_ULONG size = sizeof signature;
    module.sign_init(session, &mechanism, PRIVATE_KEY_OBJECT_HANDLE);
    if (module.sign(session, data.data(), data.size(), signature, &size) != CKR_OK) std::abort();
  };
  run_beside(state, sign, [&] { identity.sign(DigestKind::sha256, sha256(data)); });
  std::filesystem::remove_all(directory);
}
BENCHMARK(sign_through_the_agent)->Unit(benchmark::kMillisecond)->Iterations(SIGNATURES)->UseManualTime();

}  // namespace
}  // namespace vezuz_izev::pkcs11_provider
