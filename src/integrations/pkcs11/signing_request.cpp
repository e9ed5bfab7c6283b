#include "integrations/pkcs11/signing_request.hpp"

#include <fmt/format.h>

#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "signing/request_guard.hpp"
#include "telemetry/telemetry.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

constexpr const char* TELEMETRY_NAME = "pkcs11";  // of the operation and of its origin

constexpr std::string_view CONFIRMED_NOTE =
    "PKCS#11 không cung cấp browser Origin; danh tính ứng dụng do provider báo cáo.";
constexpr std::string_view TRUSTED_NOTE =
    "Người dùng đã nhập PIN và phê duyệt trong cửa sổ Velka Sign dành cho Windows CryptoAPI/CNG.";

Result<RequestDropGuard> store_bridge_request(SigningService& service, const BridgeSigningContext& context,
                                              SigningRequestState state, std::string_view note) {
  const std::string path_line =
      context.executable_path ? fmt::format("Đường dẫn provider báo cáo: {}. ", *context.executable_path)
                              : "";
  auto stored = service.store->insert_signing_request(
      {.id = new_uuid(),
       .client_request_id = context.client_request_id,
       .origin = context.origin,
       .token_id = context.token_id,
       .digest_sha256 = context.digest_sha256,
       .description =
           fmt::format("{}Token: {}. Cơ chế: {}. {}", path_line, context.token_text, context.mechanism, note),
       .state = state});
  if (!stored) return pass_on(stored);
  return start_request_telemetry(service.store, {.request_id = stored->id,
                                                 .operation = TELEMETRY_NAME,
                                                 .token_type = bridge_token_type(context.token_id),
                                                 .origin = TELEMETRY_NAME});
}

ConfirmationRequest signing_question(std::string request_id, BridgeSigningContext context) {
  std::optional<std::string> pin_follows_as;
  if (context.token_is_shared) pin_follows_as = bridge_protocol::NATIVE_APPLICATIONS_ORIGIN;
  return {.id = std::move(request_id),
          .title = "Xác nhận ký qua PKCS#11",
          .website = std::move(context.caller_text),
          .executable_path = std::move(context.executable_path),
          .token_label = std::move(context.token_text),
          .technical_details = std::move(context.digest_sha256),
          .content = fmt::format("Cơ chế: {}. PIN local đã được xác thực khi C_Login; token remote dùng xác "
                                 "thực của hệ điều hành khi ký.",
                                 context.mechanism),
          .pin_follows_as = std::move(pin_follows_as),
          .kind = ConfirmationKind::pkcs11_signing};
}

std::optional<BridgeRequest> take_bridge_request(SigningService& service, const std::string& request_id) {
  std::lock_guard lock(service.bridge_requests_mutex);
  auto entry = service.bridge_requests.extract(request_id);
  return entry ? std::optional(std::move(entry.mapped())) : std::nullopt;
}

void report_outcome(SigningService& service, const std::string& request_id, std::string event,
                    std::string error_code) {
  const auto request = take_bridge_request(service, request_id);
  if (!request) return;
  send_telemetry_event(
      {.event = std::move(event),
       .operation = TELEMETRY_NAME,
       .error_code = std::move(error_code),
       .token_type = sanitize_telemetry_value(request->token_type, "unknown"),
       .origin = TELEMETRY_NAME,
       .item_count = 1,
       .duration = std::chrono::duration_cast<Milliseconds>(steady_time() - request->started)});
}

Result<bool> record_outcome(SignerStore& store, const std::string& request_id,
                            const SigningOutcome& outcome) {
  if (!outcome)
    return store.complete_request(request_id, SigningRequestState::failed, std::nullopt, outcome.error());
  return store.complete_request(
      request_id, SigningRequestState::succeeded,
      write_json(JsonObject{{"interface", "PKCS#11"}, {"signatureSha256", *outcome}}));
}

}  // namespace

Task<Result<std::string>> confirm_bridge_signing(SigningService& service, BridgeSigningContext context,
                                                 CancellationSignal& caller_gone) {
  if (caller_gone.fired()) co_return std::unexpected(website_disconnected_error());
  auto guard =
      store_bridge_request(service, context, SigningRequestState::pending_confirmation, CONFIRMED_NOTE);
  if (!guard) co_return pass_on(guard);

  ConfirmationRequest question = signing_question(guard->request_id(), std::move(context));
  auto answer = co_await await_local_confirmation(std::move(question), service, caller_gone);
  if (!answer) co_return fail_request(*guard, std::move(answer.error()));
  if (caller_gone.fired()) co_return fail_request(*guard, website_disconnected_error());

  auto moved = service.store->update_request_state(
      guard->request_id(), answer->approved ? SigningRequestState::signing : SigningRequestState::rejected);
  if (!moved) co_return pass_on(moved);
  if (!answer->approved) {
    report_request_rejected(*guard);
    co_return failure("signing_rejected", "người dùng đã từ chối yêu cầu ký PKCS#11");
  }
  guard->disarm();
  co_return guard->request_id();
}

Result<std::string> record_trusted_bridge_signing(SigningService& service,
                                                  const BridgeSigningContext& context) {
  auto guard = store_bridge_request(service, context, SigningRequestState::signing, TRUSTED_NOTE);
  if (!guard) return pass_on(guard);
  guard->disarm();
  return guard->request_id();
}

SignatureUnderWay::SignatureUnderWay(SigningService& service, std::string request_id,
                                     const TokenCertificateEntry& token)
    : service_(service), request_id_(std::move(request_id)) {
  std::lock_guard lock(service_.bridge_requests_mutex);
  service_.bridge_requests.insert_or_assign(request_id_,
                                            BridgeRequest{token_type_label(token), steady_time()});
}

SignatureUnderWay::~SignatureUnderWay() {
  take_bridge_request(service_, request_id_);
}

Result<bool> finish_bridge_signing_request(SigningService& service, const std::string& request_id,
                                           const SigningOutcome& outcome) {
  auto found = service.store->find_request(request_id);
  if (!found) return pass_on(found);
  if (!*found) return failure("request_not_found", "PKCS#11 signing request was not found");
  if (!(*found)->origin.starts_with(PKCS11_ORIGIN_PREFIX))
    return failure("request_not_found", "signing request does not belong to the PKCS#11 bridge");

  auto recorded = record_outcome(*service.store, request_id, outcome);
  if (!recorded) return pass_on(recorded);
  if (*recorded) {
    report_outcome(service, request_id, outcome ? "signing_succeeded" : "signing_failed",
                   outcome ? "none" : sanitize_telemetry_value(outcome.error(), "other"));
    return true;
  }

  found = service.store->find_request(request_id);  // it may have ended since the first look
  if (!found) return pass_on(found);
  if (found->value().state == (outcome ? SigningRequestState::succeeded : SigningRequestState::failed))
    return false;
  return failure("invalid_request_state", "PKCS#11 signing request is not awaiting completion");
}

Result<bool> reject_bridge_signing_request(SigningService& service, const std::string& request_id) {
  auto recorded = service.store->complete_request(request_id, SigningRequestState::rejected, std::nullopt);
  if (recorded.value_or(false)) report_outcome(service, request_id, "signing_cancelled", "signing_rejected");
  return recorded;
}

}  // namespace vezuz_izev::pkcs11
