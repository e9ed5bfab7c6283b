#include <fmt/format.h>

#include "foundation/text.hpp"
#include "integrations/pkcs11/requests.hpp"
#include "integrations/pkcs11/routes.hpp"
#include "integrations/pkcs11/signing_request.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

using namespace bridge_protocol;

constexpr CodeStatus PREPARE_STATUSES[] = {
    {"signing_rejected", 403}, {"signing_timeout", 408}, {"confirmation_unavailable", 503}};

BridgeSigningContext signing_context(const PrepareRequest& request) {
  const std::string origin = std::string(PKCS11_ORIGIN_PREFIX) + request.caller.application_name;
  return {.client_request_id = request.request_id,
          .caller_text = fmt::format("{} (PID {})", origin, request.caller.process_id),
          .origin = origin,
          .mechanism = request.mechanism,
          .token_text = request.token_serial.empty()
                            ? request.token_label
                            : fmt::format("{} · {}", request.token_label, request.token_serial),
          .token_id = "pkcs11:" + request.key_id_sha256.substr(0, 32),
          .digest_sha256 = ascii_upper(request.payload_sha256),
          .executable_path = request.caller.executable_path};
}

SigningOutcome reported_outcome(const CompleteRequest& request) {
  if (!request.success) return std::unexpected(*request.error_code);
  return *request.signature_sha256;
}

}  // namespace

Task<Reply> handle_bridge_prepare(BridgeCall call) {
  const auto request = read_prepare_request(call.body);
  if (!request) co_return refusal(400, request.error());

  BridgeSigningContext context = signing_context(*request);
  const auto request_id =
      co_await confirm_bridge_signing(call.service, std::move(context), *call.caller_gone);
  if (!request_id) co_return refusal(PREPARE_STATUSES, 500, request_id.error());
  co_return answer(PrepareResponse{.approved = true, .signing_request_id = *request_id});
}

Task<Reply> handle_bridge_complete(BridgeCall call) {
  const auto request = read_complete_request(call.body);
  if (!request) co_return refusal(400, request.error());

  const auto updated =
      finish_bridge_signing_request(call.service, request->signing_request_id, reported_outcome(*request));
  if (!updated) co_return refusal(400, updated.error());
  co_return answer(CompleteResponse{*updated});
}

}  // namespace vezuz_izev::pkcs11
