#include "api/replies.hpp"

#include "api/requests.hpp"

namespace vezuz_izev::api {
namespace {

JsonObject certificate_record(const CertificateIdentity& certificate) {
  return {{"subject", certificate.subject},
          {"serial", certificate.serial},
          {"sha256Fingerprint", certificate.sha256_fingerprint}};
}

}  // namespace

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

JsonObject signature_record(const SignedDigest& signature) {
  return {{"signingRequestId", signature.signing_request_id},
          {"signatureBase64", signature.signature_base64},
          {"certificate", certificate_record(signature.certificate)},
          {"algorithm", signature.algorithm}};
}

JsonObject signed_pdf_record(const PdfSigningResult& result) {
  return {{"phase", "signed_pdf"},
          {"signingRequestId", result.signing_request_id},
          {"fileName", result.file_name},
          {"byteLength", result.pdf.size()},
          {"companyName", result.company_name},
          {"pageNumber", result.page_number},
          {"fieldName", result.field_name},
          {"certificate", certificate_record(result.certificate)},
          {"algorithm", result.algorithm}};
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
