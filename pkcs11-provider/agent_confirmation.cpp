#include "pkcs11-provider/agent_confirmation.hpp"

#include <thread>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "pkcs11-provider/agent_link.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using namespace bridge_protocol;
using namespace std::chrono_literals;

constexpr AgentRoute PREPARE{"POST", PREPARE_PATH, "response", DECISION_LIMIT};
constexpr AgentRoute COMPLETE{"POST", COMPLETE_PATH, "response", 3s};

constexpr int COMPLETION_ATTEMPTS = 3;
constexpr auto COMPLETION_PAUSE = 100ms;

}  // namespace

BackendResult<SigningConfirmation> confirm_signing_prepare(const SignOperation& operation, ByteView data) {
  auto config = load_agent_config();
  if (!config) return pass_on(config);

  const bool is_hashed = operation.mechanism == BackendMechanism::sha256_rsa_pkcs;
  const PrepareRequest request{
      .request_id = make_request_nonce(),
      .caller = application_identity(),
      .mechanism = std::string(is_hashed ? SHA256_RSA_PKCS_MECHANISM : RSA_PKCS_MECHANISM),
      .token_label = operation.token_label,
      .token_serial = operation.token_serial,
      .key_id_sha256 = hex_upper(sha256(operation.key_id)),
      .payload_sha256 = hex_upper(sha256(data))};
  auto response = ask_agent<PrepareResponse>(*config, PREPARE, write_record(request));
  if (!response) return pass_on(response);
  if (!response->approved || response->signing_request_id.empty())
    return backend_failure(BackendError::Kind::cancelled);
  return SigningConfirmation{std::move(response->signing_request_id), std::move(*config)};
}

void confirm_signing_complete(const SigningConfirmation& confirmation,
                              const BackendResult<Bytes>& signature) {
  CompleteRequest request{.signing_request_id = confirmation.signing_request_id,
                          .success = signature.has_value()};
  if (signature)
    request.signature_sha256 = hex_upper(sha256(*signature));
  else
    request.error_code = wire_name(signature.error());

  const std::string body = write_record(request);
  for (int attempt = 0; attempt < COMPLETION_ATTEMPTS; ++attempt) {
    if (attempt > 0) std::this_thread::sleep_for(COMPLETION_PAUSE);
    if (ask_agent<CompleteResponse>(confirmation.agent_config, COMPLETE, body)) return;
  }
}

}  // namespace vezuz_izev::pkcs11_provider
