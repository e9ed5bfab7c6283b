#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "integrations/pkcs11/catalog.hpp"
#include "integrations/pkcs11/requests.hpp"
#include "integrations/pkcs11/routes.hpp"
#include "signing/token_choice.hpp"
#include "signing/while_wanted.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

using namespace bridge_protocol;

// A PIN of 1 to 1024 bytes and its tag.
constexpr std::size_t SHORTEST_CIPHERTEXT = 17;
constexpr std::size_t LONGEST_CIPHERTEXT = 1040;

constexpr CodeStatus SENT_PIN_STATUSES[] = {{"pin_incorrect", 401}, {"pin_locked", 401}};
constexpr CodeStatus TYPED_PIN_STATUSES[] = {{"user_rejected", 403}};

Task<Result<std::vector<TokenCertificateEntry>>> fresh_catalog(SigningService& service) {
  auto tokens = co_await refresh_token_list(service);
  if (!tokens) co_return tokens;
  co_return build_token_catalog(service, std::move(*tokens));
}

Result<SecretText> decrypt_bridge_pin(const AgentKey& key, const LoginRequest& request) {
  if (!request.encrypted_pin_base64url)
    return failure("pin_required", "this local PKCS#11 token requires an encrypted PIN");
  auto nonce = decode_base64url(*request.pin_nonce_base64url);
  if (!nonce) return failure("invalid_pin_ciphertext", "invalid PIN nonce");
  auto ciphertext = decode_base64url(*request.encrypted_pin_base64url);
  if (!ciphertext) return failure("invalid_pin_ciphertext", "invalid encrypted PIN");
  if (nonce->size() != PIN_NONCE_SIZE || ciphertext->size() < SHORTEST_CIPHERTEXT ||
      ciphertext->size() > LONGEST_CIPHERTEXT)
    return failure("invalid_pin_ciphertext", "invalid encrypted PIN size");

  auto pin = open_pin(key.view(), {request.request_id, request.token_id, request.certificate_fingerprint},
                      {std::move(*nonce), std::move(*ciphertext)});
  if (!pin) return failure("invalid_pin_ciphertext", "encrypted PIN authentication failed");
  return std::move(*pin);
}

Task<Result<SecretText>> ask_for_pin(BridgeCall call, const BridgeLease& lease) {
  if (lease.token.remote)
    co_return failure("protected_authentication_path", "this token uses operating-system verification");
  ConfirmationRequest question{
      .id = "windows-provider:" + new_uuid(),
      .title = "Nhập PIN để ký trên Windows",
      .website = lease.caller.application_name,
      .executable_path = lease.caller.executable_path,
      .token_label = token_label(call.service, lease.token),
      .content =
          "Yêu cầu đến từ Windows CryptoAPI/CNG. PIN chỉ được gửi trực tiếp tới USB Token và giữ tạm trong "
          "RAM của Velka Sign.",
      .pin_required = true,
      .kind = ConfirmationKind::windows_app_pin};
  auto reply = co_await await_local_confirmation(std::move(question), call.service, *call.caller_gone);
  if (!reply) co_return pass_on(reply);
  auto pin = take_confirmation_pin(std::move(*reply));
  if (!pin) co_return failure("user_rejected", "người dùng đã hủy nhập PIN trong Velka Sign");
  co_return std::move(*pin);
}

Task<Result<>> login_token_with_pin(BridgeCall call, const TokenCertificateEntry& token, SecretText pin) {
  if (token.remote)
    co_return failure("protected_authentication_path",
                      "this PKCS#11 token does not accept a USB PIN through C_Login");
  auto present = co_await find_token_again(call.service, token);
  if (!present) co_return pass_on(present);
  if (!*present)
    co_return failure("token_not_present", "PKCS#11 token changed or was removed during C_Login");

  auto verifying = call.service.backend->verify_pin(token.token_id, std::move(pin));
  auto accepted = co_await while_wanted(call.caller_gone, std::move(verifying));
  if (!accepted) co_return std::unexpected(in_module_words(std::move(accepted.error())));
  co_return accepted;
}

// Puts into the lease the PIN that the token has accepted, where the token takes one.
Task<Result<>> establish_user(BridgeCall call, const LoginRequest& request, BridgeLease& lease) {
  if (lease.token.authentication_label) {
    if (!request.encrypted_pin_base64url) co_return Result<>();
    co_return failure("protected_authentication_path",
                      "remote PKCS#11 tokens use operating-system verification, not a USB PIN");
  }

  Result<SecretText> pin;
  if (request.trusted_pin_entry)
    pin = co_await ask_for_pin(call, lease);
  else
    pin = decrypt_bridge_pin(call.key, request);
  if (!pin) co_return pass_on(pin);

  auto accepted = co_await login_token_with_pin(call, lease.token, pin->copy());
  if (!accepted) co_return accepted;
  lease.pin = std::move(*pin);
  lease.trusted_pin_entry = request.trusted_pin_entry;
  co_return accepted;
}

}  // namespace

Task<Reply> handle_bridge_login(BridgeCall call) {
  const auto request = read_login_request(call.body);
  if (!request) co_return refusal(400, request.error());

  const auto catalog = co_await fresh_catalog(call.service);
  if (!catalog) co_return refusal(503, catalog.error());
  const auto token = std::ranges::find_if(*catalog, [&](const TokenCertificateEntry& entry) {
    return entry.token_id == request->token_id &&
           equal_ignoring_ascii_case(entry.certificate_fingerprint, request->certificate_fingerprint);
  });
  if (token == catalog->end())
    co_return refusal(404, {"token_not_present", "PKCS#11 token or certificate is no longer available"});

  BridgeLease lease{.token = *token, .caller = request->caller};
  const auto established = co_await establish_user(call, *request, lease);
  if (!established && request->trusted_pin_entry)
    co_return refusal(TYPED_PIN_STATUSES, 400, established.error());
  if (!established) co_return refusal(SENT_PIN_STATUSES, 400, established.error());

  // Nobody would ever log out of this lease.
  if (call.caller_gone->fired()) co_return refusal(400, website_disconnected_error());
  const auto lease_id = call.leases.open(std::move(lease));
  if (!lease_id) co_return refusal(429, lease_id.error());
  co_return answer(LoginResponse{*lease_id, static_cast<std::uint64_t>(call.leases.lifetime().count())});
}

Task<Reply> handle_bridge_logout(BridgeCall call) {
  const auto request = read_logout_request(call.body);
  if (!request) co_return refusal(400, request.error());
  co_return answer(LogoutResponse{call.leases.close(request->lease_id, request->process_id)});
}

}  // namespace vezuz_izev::pkcs11
