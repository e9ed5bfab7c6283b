#include "api/replies.hpp"

#include "api/requests.hpp"

namespace vezuz_izev::api {

std::string success_reply(std::string_view request_id, JsonObject data) {
  return write_sorted_json(
      JsonObject{{"type", "response"}, {"requestId", request_id}, {"ok", true}, {"data", std::move(data)}});
}

std::string error_reply(std::string_view request_id, const ServiceError& error) {
  return write_sorted_json(
      JsonObject{{"type", "response"},
                 {"requestId", request_id},
                 {"ok", false},
                 {"error", JsonObject{{"code", error.code}, {"message", error.message}}}});
}

JsonObject greeting(std::string_view origin) {
  return {{"origin", origin}, {"protocol", PROTOCOL}};
}

JsonObject token_record(const TokenCertificateEntry& entry, bool website_authorized) {
  return {{"tokenId", entry.token_id},
          {"provider", entry.provider},
          {"companyName", entry.company_name},
          {"displayName", entry.display_name},
          {"taxCode", entry.tax_code},
          {"certificateSubject", entry.certificate_subject},
          {"certificateSerial", entry.certificate_serial},
          {"certificateFingerprint", entry.certificate_fingerprint},
          {"certificateNotAfter", entry.certificate_not_after},
          {"source", entry.remote ? "remote" : "local"},
          {"authentication", entry.authentication_label.value_or("usb_pin")},
          {"status", entry.status},
          {"quotaRemaining", entry.quota_remaining},
          {"activeFrom", entry.active_from},
          {"activeUntil", entry.active_until},
          {"websiteAuthorized", website_authorized}};
}

JsonObject request_record(const SigningRequestRecord& request) {
  return {{"id", request.id},
          {"clientRequestId", request.client_request_id},
          {"origin", request.origin},
          {"tokenId", request.token_id},
          {"digestSha256", request.digest_sha256},
          {"description", request.description},
          {"state", signing_request_state_text(request.state)},
          {"createdAt", request.created_at},
          {"resolvedAt", request.resolved_at},
          {"resultJson", request.result_json},
          {"errorCode", request.error_code}};
}

}  // namespace vezuz_izev::api
