#include "integrations/pkcs11/requests.hpp"

#include "foundation/text.hpp"

namespace vezuz_izev::pkcs11 {

using namespace bridge_protocol;

namespace {

bool is_valid(const ReportedCaller& caller) {
  return caller.process_id != 0 && is_printable_text(caller.application_name, 128) &&
         (!caller.executable_path || is_printable_text(*caller.executable_path, 2048));
}

bool is_valid(const LoginRequest& request) {
  const bool carries_pin = request.encrypted_pin_base64url.has_value();
  return is_identifier(request.request_id) && is_valid(request.caller) &&
         is_printable_text(request.token_id, 512) &&
         is_printable_text(request.certificate_fingerprint, 128) &&
         request.pin_nonce_base64url.has_value() == carries_pin &&
         !(request.trusted_pin_entry && carries_pin);
}

bool is_valid(const AgentSignRequest& request) {
  return is_identifier(request.request_id) && is_identifier(request.lease_id) && is_valid(request.caller) &&
         request.mechanism == SHA256_RSA_PKCS_MECHANISM;
}

bool is_valid(const LogoutRequest& request) {
  return is_identifier(request.lease_id) && request.process_id != 0;
}

bool is_valid(const PrepareRequest& request) {
  return is_identifier(request.request_id) && is_valid(request.caller) &&
         (request.mechanism == SHA256_RSA_PKCS_MECHANISM || request.mechanism == RSA_PKCS_MECHANISM) &&
         is_printable_text(request.token_label, 128) &&
         (request.token_serial.empty() || is_printable_text(request.token_serial, 128)) &&
         is_sha256_hex(request.key_id_sha256) && is_sha256_hex(request.payload_sha256);
}

bool is_valid(const CompleteRequest& request) {
  return is_identifier(request.signing_request_id) &&
         (!request.signature_sha256 || is_sha256_hex(*request.signature_sha256)) &&
         (!request.error_code || is_identifier(*request.error_code, 64)) &&
         (request.success ? request.signature_sha256 : request.error_code).has_value();
}

template <class Request>
Result<Request> read_request(std::string_view body, const char* complaint) {
  auto request = read_record<Request>(body);
  if (!request) return failure("invalid_json", complaint);
  if (request->protocol_version != PROTOCOL_VERSION || !is_valid(*request))
    return failure("invalid_request", complaint);
  return std::move(*request);
}

}  // namespace

Result<LoginRequest> read_login_request(std::string_view body) {
  return read_request<LoginRequest>(body, "invalid PKCS#11 login payload");
}

Result<AgentSignRequest> read_sign_request(std::string_view body) {
  return read_request<AgentSignRequest>(body, "invalid PKCS#11 sign payload");
}

Result<LogoutRequest> read_logout_request(std::string_view body) {
  return read_request<LogoutRequest>(body, "invalid PKCS#11 logout payload");
}

Result<PrepareRequest> read_prepare_request(std::string_view body) {
  auto request = read_record<PrepareRequest>(body);
  if (!request) return failure("invalid_json", "invalid PKCS#11 prepare payload");
  if (request->protocol_version != PROTOCOL_VERSION)
    return failure("unsupported_protocol", "unsupported PKCS#11 bridge protocol version");
  if (!is_valid(*request)) return failure("invalid_request", "invalid PKCS#11 signing context");
  return std::move(*request);
}

Result<CompleteRequest> read_complete_request(std::string_view body) {
  return read_request<CompleteRequest>(body, "invalid PKCS#11 completion payload");
}

}  // namespace vezuz_izev::pkcs11
