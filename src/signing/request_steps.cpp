#include "signing/request_steps.hpp"

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "signing/pin_cache.hpp"

namespace vezuz_izev {
namespace {

// Some dialects put a page's text of any length into these. Most rows are kept for good, and the window reads
// the newest hundred every second.
constexpr std::size_t LONGEST_STORED_DESCRIPTION = 4096;  // characters
constexpr std::size_t LONGEST_STORED_IDENTIFIER = 512;

std::optional<std::string> stored_description(const SigningCall& call) {
  if (!call.description) return std::nullopt;
  return std::string(shorten(*call.description, LONGEST_STORED_DESCRIPTION));
}

// The digest keeps two long ones apart that begin alike.
std::string stored_identifier(const Caller& caller) {
  const std::string& whole = caller.client_request_id;
  const std::string_view beginning = shorten(whole, LONGEST_STORED_IDENTIFIER);
  if (beginning.size() == whole.size()) return whole;
  return std::string(beginning) + "…" + hex_upper(sha256(as_bytes(whole)));
}

Result<> move_to_signing(const SigningCall& call, const StoredRequest& request) {
  auto updated = call.service->store->update_request_state(request.id(), SigningRequestState::signing);
  if (!updated) return pass_on(updated);
  return {};
}

// Records that the person refused; gives what the caller is told.
ServiceError reject(const SigningCall& call, StoredRequest& request) {
  auto updated = call.service->store->update_request_state(request.id(), SigningRequestState::rejected);
  if (!updated) return std::move(updated.error());
  report_request_rejected(request.guard);
  return service_error("signing_rejected", std::string(call.texts.rejection));
}

}  // namespace

void StageTimer::end(std::string_view outcome) const {
  if (report_) report_(name_, outcome, std::chrono::steady_clock::now() - started_);
}

Result<> make_origin_canonical(Caller& caller) {
  auto origin = validate_origin(caller.origin);
  if (!origin) return pass_on(origin);
  caller.origin = std::move(*origin);
  return {};
}

Result<> check_identifier(const SigningCall& call) {
  auto earlier = call.service->store->find_request_by_client_id(call.origin, stored_identifier(call));
  if (!earlier) return pass_on(earlier);
  if (!*earlier || (*earlier)->digest_sha256 == call.bound_value) return {};
  const bool makes_room = call.binding == Binding::while_open ||
                          (call.binding == Binding::once_signed && !was_signed(call).value_or(true));
  if (makes_room && (*earlier)->resolved_at) return {};
  return failure("request_id_conflict", std::string(call.texts.identifier_conflict));
}

Result<bool> was_signed(const Caller& caller) {
  return caller.service->store->newest_payload_was_signed(caller.origin, stored_identifier(caller));
}

Task<Result<ChosenToken>> choose_token(const SigningCall& call) {
  TokenChoiceRequest choice{.origin = call.origin,
                            .preferred_token_id = call.preferred_token_id.value_or(""),
                            .title = std::string(call.texts.token_choice_title),
                            .signature_count = call.item_count};
  const StageTimer stage(call.report_stage, "pre_sign_token_rescan");
  auto token = co_await select_token(*call.service, std::move(choice), *call.cancellation);
  stage.end(token ? "ok" : "error");
  if (!token) co_return pass_on(token);
  if (token->remote && !call.texts.shared_token_refusal.empty())
    co_return failure("sha1_remote_unsupported", std::string(call.texts.shared_token_refusal));
  co_return ChosenToken{std::move(*token), call.service->tokens.token_epoch};
}

Result<StoredRequest> store_request(const SigningCall& call, ChosenToken token, std::string request_id) {
  const TokenCertificateEntry& entry = token.entry;
  auto scope = missing_permissions(*call.service->store, call.origin, entry.token_id);
  if (!scope) return pass_on(scope);

  auto stored = call.service->store->insert_signing_request({.id = request_id,
                                                             .client_request_id = stored_identifier(call),
                                                             .origin = call.origin,
                                                             .token_id = entry.token_id,
                                                             .digest_sha256 = call.bound_value,
                                                             .description = stored_description(call)});
  if (!stored) return pass_on(stored);

  auto guard = start_request_telemetry(call.service->store, {.request_id = std::move(request_id),
                                                             .operation = std::string(call.texts.operation),
                                                             .token_type = token_type_label(entry),
                                                             .origin = call.origin,
                                                             .item_count = call.item_count});
  return StoredRequest{std::move(guard), std::move(token), *scope};
}

Task<Result<StoredRequest>> open_request(const SigningCall& call) {
  if (auto free = check_identifier(call); !free) co_return pass_on(free);
  auto token = co_await choose_token(call);
  if (!token) co_return pass_on(token);
  co_return store_request(call, std::move(*token));
}

ApprovalPrompt word_digest_prompt(const SigningCall& call, const StoredRequest& request,
                                  std::optional<std::string> description) {
  return site_profile_for_origin(call.service->site_profiles, call.origin)
      ->digest_prompt({.origin = call.origin,
                       .company_name = request.token.entry.company_name,
                       .description = std::move(description)});
}

Task<Result<Approval>> obtain_approval(const SigningCall& call, StoredRequest& request, ApprovalPrompt prompt,
                                       ConfirmationKind kind, std::vector<std::string> own_notes) {
  for (std::string& note : approval_scope_notes(request.scope)) own_notes.push_back(std::move(note));
  const TokenCertificateEntry& token = request.token.entry;
  ConfirmationRequest question{.id = request.id(),
                               .title = std::move(prompt.title),
                               .website = call.origin,
                               .token_label = token_label(*call.service, token),
                               .technical_details = call.bound_value,
                               .content = std::move(prompt.body),
                               .grant_notes = std::move(own_notes),
                               .grants_access = request.scope.pair_website,
                               .pin_required = true,
                               .kind = kind};
  const StageTimer stage(call.report_stage, "wait_for_pin_confirmation");
  auto answer = co_await await_local_confirmation(std::move(question), *call.service, *call.cancellation);
  const auto timestamp = answer ? answer->timestamp : std::nullopt;
  auto pin = answer ? take_confirmation_pin(std::move(*answer)) : std::nullopt;
  stage.end(!answer ? "error" : pin ? "approved" : "rejected");
  if (!answer) co_return fail_request(request.guard, std::move(answer.error()));

  if (call.when_answered) call.when_answered();
  if (auto connected = check_connected(call, request); !connected) co_return pass_on(connected);
  if (!pin) co_return std::unexpected(reject(call, request));

  auto granted = call.service->store->grant_token_to_website(
      call.origin, token.token_id, request.scope.pair_website, request.scope.allow_token);
  if (!granted) co_return pass_on(granted);
  trust(co_await asio::this_coro::executor);
  if (auto moved = move_to_signing(call, request); !moved) co_return pass_on(moved);
  if (auto connected = check_connected(call, request); !connected) co_return pass_on(connected);
  co_return Approval{std::move(*pin), timestamp};
}

Result<> begin_remote_signing(const SigningCall& call, StoredRequest& request) {
  if (auto moved = move_to_signing(call, request); !moved) return moved;
  if (!call.service->remote_tokens)
    return failure("remote_unavailable", "dịch vụ token từ xa chưa hoạt động");
  return {};
}

Result<> check_connected(const SigningCall& call, StoredRequest& request) {
  if (!call.cancellation->fired()) return {};
  return fail_request(request.guard, website_disconnected_error());
}

ServiceError certificate_changed_error(const SigningCall& call) {
  return service_error("certificate_mismatch", std::string(call.texts.certificate_change));
}

Result<> record_success(const SigningCall& call, StoredRequest& request, const CertificateIdentity& signer,
                        std::string result_json, SecretText pin) {
  const TokenCertificateEntry& token = request.token.entry;
  if (signer.sha256_fingerprint != token.certificate_fingerprint)
    return fail_request(request.guard, certificate_changed_error(call));

  auto updated = call.service->store->update_request_state(request.id(), SigningRequestState::succeeded,
                                                           std::move(result_json));
  if (!updated) return pass_on(updated);
  if (!pin.empty()) cache_pin_after_signing(*call.service, token, request.token.epoch, std::move(pin));
  report_request_succeeded(request.guard);
  return {};
}

}  // namespace vezuz_izev
