#include "pkcs11-provider/agent_backend.hpp"

#include <algorithm>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "pkcs11-provider/agent_catalog.hpp"
#include "pkcs11-provider/agent_link.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using namespace bridge_protocol;
using namespace std::chrono_literals;
using Kind = BackendError::Kind;

constexpr AgentRoute CATALOG{"GET", TOKENS_PATH, "catalog response", 5s, 4 << 20};
constexpr AgentRoute LOGIN{"POST", LOGIN_PATH, "login response", 30s};
constexpr AgentRoute SIGN{"POST", SIGN_PATH, "sign response", DECISION_LIMIT};
constexpr AgentRoute LOGOUT{"POST", LOGOUT_PATH, "logout response", 3s};

constexpr auto CATALOG_LIFETIME = 1s;
constexpr std::uint64_t LONGEST_LEASE_SECONDS = 86400;

BackendResult<std::vector<BackendToken>> fetch_catalog() {
  const auto config = load_agent_config();
  if (!config) return pass_on(config);
  const auto catalog = ask_agent<CatalogResponse>(*config, CATALOG, "");
  if (!catalog) return pass_on(catalog);
  return catalog_to_token_records(*catalog);
}

LoginRequest login_request(const AgentConfig& config, const BackendToken& token, const SecretText& pin) {
  LoginRequest request{.request_id = make_request_nonce(),
                       .caller = application_identity(),
                       .token_id = token.token_id,
                       .certificate_fingerprint = hex_upper(token.key_id)};
  if (token.protected_authentication_path) return request;
  const SealedPin sealed = seal_pin(
      config.key_text.view(), {request.request_id, request.token_id, request.certificate_fingerprint}, pin);
  request.pin_nonce_base64url = base64url(sealed.nonce);
  request.encrypted_pin_base64url = base64url(sealed.ciphertext);
  return request;
}

struct Lease {
  AgentConfig config;
  std::string id;
  SteadyTime expiry;
  ReportedCaller caller;  // the agent holds every signature against this
  Bytes key_id;
  Certificate certificate;
};

BackendResult<Bytes> verified_signature(const SignResponse& response, const Certificate& certificate,
                                        const Sha256& digest) {
  if (!equal_ignoring_ascii_case(response.certificate_fingerprint, certificate.sha256_fingerprint()) ||
      !is_printable_text(response.algorithm, 128))
    return device_failure("PKCS#11 agent signed with an unexpected certificate or algorithm");
  auto signature = decode_base64url(response.signature_base64url);
  if (!signature) return device_failure("invalid PKCS#11 agent signature encoding");
  if (signature->size() != certificate.rsa_modulus_size())
    return device_failure("PKCS#11 agent returned an invalid signature length");
  if (!certificate.verifies(DigestKind::sha256, digest, *signature))
    return device_failure("PKCS#11 agent signature does not verify against the selected certificate");
  return std::move(*signature);
}

class AgentSession final : public BackendSession {
 public:
  AgentSession(Lease lease, SteadyClock clock) : lease_(std::move(lease)), clock_(std::move(clock)) {}

  bool needs_confirmation() const override { return false; }

  BackendResult<Bytes> sign(BackendMechanism mechanism, ByteView key_id, ByteView data) override {
    if (clock_() >= lease_.expiry) return backend_failure(Kind::not_authenticated);
    if (mechanism != BackendMechanism::sha256_rsa_pkcs) return backend_failure(Kind::mechanism_invalid);
    if (!std::ranges::equal(key_id, lease_.key_id))
      return backend_failure(Kind::general_error, "private-key object does not match the agent login token");

    const Sha256 digest = sha256(data);
    const AgentSignRequest request{.request_id = make_request_nonce(),
                                   .lease_id = lease_.id,
                                   .caller = lease_.caller,
                                   .mechanism = std::string(SHA256_RSA_PKCS_MECHANISM),
                                   .digest_base64url = base64url(digest)};
    const auto response = ask_agent<SignResponse>(lease_.config, SIGN, write_record(request));
    if (!response) return pass_on(response);
    return verified_signature(*response, lease_.certificate, digest);
  }

  BackendResult<> logout() override {
    const LogoutRequest request{.lease_id = lease_.id, .process_id = lease_.caller.process_id};
    const auto response = ask_agent<LogoutResponse>(lease_.config, LOGOUT, write_record(request));
    if (!response) return pass_on(response);
    return {};
  }

 private:
  Lease lease_;
  SteadyClock clock_;
};

}  // namespace

AgentBackend::AgentBackend(SteadyClock clock)
    : clock_(std::move(clock)), token_cache_(CATALOG_LIFETIME, clock_, fetch_catalog) {}

BackendResult<std::unique_ptr<BackendSession>> AgentBackend::login(const std::string& token_id,
                                                                   SecretText pin) {
  auto config = load_agent_config();
  if (!config) return pass_on(config);
  const auto token = token_cache_.fresh_token(token_id);
  if (!token) return pass_on(token);
  if (!token->takes_pin_of(pin.size())) return backend_failure(Kind::pin_invalid);

  const LoginRequest request = login_request(*config, *token, pin);
  const auto response = ask_agent<LoginResponse>(*config, LOGIN, write_record(request));
  if (!response) return pass_on(response);
  if (!is_identifier(response->lease_id) || response->expires_in_seconds == 0 ||
      response->expires_in_seconds > LONGEST_LEASE_SECONDS)
    return device_failure("invalid PKCS#11 agent login lease");

  Lease lease{.config = std::move(*config),
              .id = response->lease_id,
              .expiry = clock_() + std::chrono::seconds(response->expires_in_seconds),
              .caller = request.caller,
              .key_id = token->key_id,
              .certificate = Certificate::parse(token->certificate_der).value()};
  return std::make_unique<AgentSession>(std::move(lease), clock_);
}

}  // namespace vezuz_izev::pkcs11_provider
