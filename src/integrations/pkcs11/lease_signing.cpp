#include <fmt/format.h>

#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "integrations/pkcs11/catalog.hpp"
#include "integrations/pkcs11/requests.hpp"
#include "integrations/pkcs11/routes.hpp"
#include "integrations/pkcs11/signing_request.hpp"
#include "signing/pin_cache.hpp"
#include "signing/token_choice.hpp"
#include "signing/while_wanted.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

using namespace bridge_protocol;

constexpr CodeStatus STATUSES[] = {
    {"login_required", 401},     {"pin_incorrect", 401},    {"pin_locked", 401},
    {"caller_mismatch", 403},    {"signing_rejected", 403}, {"token_not_present", 404},
    {"no_eligible_token", 404},  {"signing_timeout", 408},  {"confirmation_unavailable", 503},
    {"remote_unavailable", 503},
};

// After these the lease's PIN must not be presented again.
constexpr std::string_view LEASE_ENDING_CODES[] = {"pin_incorrect", "pin_locked", "token_not_present",
                                                   "certificate_mismatch"};

Result<Sha256> read_digest(std::string_view text) {
  const auto bytes = decode_base64url(text);
  Sha256 digest;
  if (!bytes || bytes->size() != digest.size())
    return failure("invalid_digest", "PKCS#11 sign digest must be exactly 32 bytes");
  std::ranges::copy(*bytes, digest.begin());
  return digest;
}

BridgeSigningContext signing_context(SigningService& service, const AgentSignRequest& request,
                                     const TokenCertificateEntry& token, const Sha256& digest) {
  const std::string origin = fmt::format("{}{} (PID {}, do provider báo cáo)", PKCS11_ORIGIN_PREFIX,
                                         request.caller.application_name, request.caller.process_id);
  return {.client_request_id = request.request_id,
          .caller_text = origin,
          .origin = origin,
          .mechanism = request.mechanism,
          .token_text = token_label(service, token),
          .token_id = token.token_id,
          .digest_sha256 = hex_upper(digest),
          .token_is_shared = token.remote,
          .executable_path = request.caller.executable_path};
}

// The lease's token as it is now, when it may still sign.
Task<Result<TokenCertificateEntry>> authorised_token(SigningService& service, const BridgeLease& lease) {
  auto found = co_await find_token_again(service, lease.token);
  if (!found) co_return pass_on(found);
  if (!*found) co_return failure("token_not_present", "PKCS#11 token changed or was removed after C_Login");

  TokenCertificateEntry& token = **found;
  if (token.remote && !shared_token_is_granted(service, NATIVE_APPLICATIONS_ORIGIN, 1, token.token_id))
    co_return failure("no_eligible_token", "remote token is not granted to native PKCS#11 applications");
  if (!token.remote && !lease.pin)
    co_return failure("login_required", "local PKCS#11 token requires a valid C_Login session");
  co_return std::move(token);
}

Task<Result<std::string>> approved_request(BridgeCall call, const BridgeLease& lease,
                                           BridgeSigningContext context) {
  if (!lease.trusted_pin_entry)
    co_return co_await confirm_bridge_signing(call.service, std::move(context), *call.caller_gone);
  if (call.caller_gone->fired()) co_return std::unexpected(website_disconnected_error());
  co_return record_trusted_bridge_signing(call.service, context);
}

Task<Result<TokenSignature>> ask_token(BridgeCall call, const TokenCertificateEntry& token,
                                       std::string request_id, Sha256 digest,
                                       const std::optional<SecretText>& pin) {
  SigningService& service = call.service;
  if (!token.remote) return service.backend->sign_sha256_digest(token.token_id, digest, pin->copy());
  return sign_via_remote_token(*service.remote_tokens, token.token_id,
                               {.origin = std::string(NATIVE_APPLICATIONS_ORIGIN),
                                .request_id = std::move(request_id),
                                .description = "Ứng dụng native yêu cầu ký qua PKCS#11",
                                .digest = digest,
                                .cancellation = call.caller_gone});
}

Result<TokenSignature> checked_signature(Result<TokenSignature> signature,
                                         const TokenCertificateEntry& token) {
  if (!signature) return std::unexpected(in_module_words(std::move(signature.error())));
  if (!equal_ignoring_ascii_case(signature->signer_fingerprint, token.certificate_fingerprint))
    return failure("certificate_mismatch", "PKCS#11 signature came from a different certificate");
  return signature;
}

Result<bool> close_request(SigningService& service, const std::string& request_id,
                           const Result<TokenSignature>& signature) {
  if (signature)
    return finish_bridge_signing_request(service, request_id, hex_upper(sha256(signature->signature)));
  const std::string& code = signature.error().code;
  if (code == "signing_rejected") return reject_bridge_signing_request(service, request_id);
  return finish_bridge_signing_request(service, request_id, std::unexpected(code));
}

Task<Result<TokenSignature>> sign_with_lease(BridgeCall call, const AgentSignRequest& request) {
  const auto digest = read_digest(request.digest_base64url);
  if (!digest) co_return pass_on(digest);

  auto lease = call.leases.borrow(request.lease_id, request.caller);
  if (!lease) co_return pass_on(lease);

  const auto token = co_await authorised_token(call.service, *lease);
  if (!token) co_return pass_on(token);

  BridgeSigningContext context = signing_context(call.service, request, lease->token, *digest);
  const auto request_id = co_await approved_request(call, *lease, std::move(context));
  if (!request_id) co_return pass_on(request_id);

  const SignatureUnderWay under_way(call.service, *request_id, *token);
  auto signing = ask_token(call, *token, *request_id, *digest, lease->pin);
  auto answered = co_await while_wanted(call.caller_gone, std::move(signing));
  auto signature = checked_signature(std::move(answered), *token);
  if (lease->pin && !signature && signature.error().code == "pin_incorrect")
    forget_refused_pin(call.service.tokens.pin_cache, token->token_id, *lease->pin);
  // A program has no word for this PIN: it could only say that the token has failed. The other machine could
  // send the same code with a text of its own.
  const ServiceError wrong_pin = wrong_temporary_pin_error();
  if (!signature && signature.error().code == wrong_pin.code)
    call.service.ui->notify_error(wrong_pin.message);
  // A row that cannot be closed now is closed by the reconciliation; the signature is made either way.
  std::ignore = close_request(call.service, *request_id, signature);
  co_return signature;
}

}  // namespace

Task<Reply> handle_bridge_sign(BridgeCall call) {
  const auto request = read_sign_request(call.body);
  if (!request) co_return refusal(400, request.error());

  const auto signature = co_await sign_with_lease(call, *request);
  if (!signature && std::ranges::count(LEASE_ENDING_CODES, signature.error().code) > 0)
    call.leases.close(request->lease_id, request->caller.process_id);
  if (!signature) co_return refusal(STATUSES, 400, signature.error());

  co_return answer(SignResponse{.signature_base64url = base64url(signature->signature),
                                .certificate_fingerprint = signature->signer_fingerprint,
                                .algorithm = signature->algorithm});
}

}  // namespace vezuz_izev::pkcs11
