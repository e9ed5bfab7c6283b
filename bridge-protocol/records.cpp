#include "bridge-protocol/records.hpp"

#include <array>

#include "foundation/encoding.hpp"
#include "foundation/json_members.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {

using namespace bridge_protocol;

namespace {

constexpr JsonRecordRules REQUEST{.takes_arrays = true, .skips_unknown = false};
constexpr JsonRecordRules EXACT_REPLY{.skips_unknown = false};
constexpr JsonRecordRules OPEN_REPLY{.skips_unknown = true};

}  // namespace

template <>
struct JsonMembers<TokenSource> {
  static constexpr std::array WORDS{"local", "remote"};
};

template <>
struct JsonMembers<TokenAuthentication> {
  static constexpr std::array WORDS{"usb_pin", "system_user_verification"};
};

template <>
struct JsonMembers<CatalogToken> {
  static void of(auto& token, auto& member) {
    member("tokenId", token.token_id);
    member("provider", token.provider);
    member("companyName", token.company_name);
    member("displayName", token.display_name);
    member("taxCode", token.tax_code);
    member("certificateSubject", token.certificate_subject);
    member("certificateSerial", token.certificate_serial);
    member("certificateFingerprint", token.certificate_fingerprint);
    member("certificateDerBase64url", token.certificate_der_base64url);
    member("source", token.source);
    member("authentication", token.authentication);
    member("authenticationLabel", token.authentication_label);
    member("quotaRemaining", token.quota_remaining);
    member("minPinLen", token.min_pin_len);
    member("maxPinLen", token.max_pin_len);
    member("mechanisms", token.mechanisms);
  }
};

template <>
struct JsonMembers<CatalogResponse> {
  static constexpr auto RULES = EXACT_REPLY;
  static void of(auto& response, auto& member) {
    member("protocolVersion", response.protocol_version);
    member("tokens", response.tokens);
  }
};

// Its members stand among those of the request.
template <>
struct JsonMembers<ReportedCaller> {
  static void of(auto& caller, auto& member) {
    member("processId", caller.process_id);
    member("applicationName", caller.application_name);
    member("executablePath", caller.executable_path);
  }
};

template <>
struct JsonMembers<LoginRequest> {
  static constexpr auto RULES = REQUEST;
  static void of(auto& request, auto& member) {
    member("protocolVersion", request.protocol_version);
    member("requestId", request.request_id);
    JsonMembers<ReportedCaller>::of(request.caller, member);
    member("tokenId", request.token_id);
    member("certificateFingerprint", request.certificate_fingerprint);
    member("pinNonceBase64url", request.pin_nonce_base64url);
    member("encryptedPinBase64url", request.encrypted_pin_base64url);
    member("trustedPinEntry", request.trusted_pin_entry, MAY_BE_MISSING);
  }
};

template <>
struct JsonMembers<LoginResponse> {
  static constexpr auto RULES = EXACT_REPLY;
  static void of(auto& response, auto& member) {
    member("leaseId", response.lease_id);
    member("expiresInSeconds", response.expires_in_seconds);
  }
};

template <>
struct JsonMembers<AgentSignRequest> {
  static constexpr auto RULES = REQUEST;
  static void of(auto& request, auto& member) {
    member("protocolVersion", request.protocol_version);
    member("requestId", request.request_id);
    member("leaseId", request.lease_id);
    JsonMembers<ReportedCaller>::of(request.caller, member);
    member("mechanism", request.mechanism);
    member("digestBase64url", request.digest_base64url);
  }
};

template <>
struct JsonMembers<SignResponse> {
  static constexpr auto RULES = EXACT_REPLY;
  static void of(auto& response, auto& member) {
    member("signatureBase64url", response.signature_base64url);
    member("certificateFingerprint", response.certificate_fingerprint);
    member("algorithm", response.algorithm);
  }
};

template <>
struct JsonMembers<LogoutRequest> {
  static constexpr auto RULES = REQUEST;
  static void of(auto& request, auto& member) {
    member("protocolVersion", request.protocol_version);
    member("leaseId", request.lease_id);
    member("processId", request.process_id);
  }
};

template <>
struct JsonMembers<LogoutResponse> {
  static constexpr auto RULES = EXACT_REPLY;
  static void of(auto& response, auto& member) { member("loggedOut", response.logged_out); }
};

template <>
struct JsonMembers<PrepareRequest> {
  static constexpr auto RULES = REQUEST;
  static void of(auto& request, auto& member) {
    member("protocolVersion", request.protocol_version);
    member("requestId", request.request_id);
    JsonMembers<ReportedCaller>::of(request.caller, member);
    member("mechanism", request.mechanism);
    member("tokenLabel", request.token_label);
    member("tokenSerial", request.token_serial);
    member("keyIdSha256", request.key_id_sha256);
    member("payloadSha256", request.payload_sha256);
  }
};

template <>
struct JsonMembers<PrepareResponse> {
  static constexpr auto RULES = OPEN_REPLY;
  static void of(auto& response, auto& member) {
    member("approved", response.approved);
    member("signingRequestId", response.signing_request_id);
  }
};

template <>
struct JsonMembers<CompleteRequest> {
  static constexpr auto RULES = REQUEST;
  static void of(auto& request, auto& member) {
    member("protocolVersion", request.protocol_version);
    member("signingRequestId", request.signing_request_id);
    member("success", request.success);
    member("signatureSha256", request.signature_sha256);
    member("errorCode", request.error_code);
  }
};

template <>
struct JsonMembers<CompleteResponse> {
  static constexpr auto RULES = OPEN_REPLY;
  static void of(auto& response, auto& member) { member("updated", response.updated); }
};

template <>
struct JsonMembers<ServiceError> {
  static void of(auto& error, auto& member) {
    member("code", error.code);
    member("message", error.message);
  }
};

template <>
struct JsonMembers<ErrorEnvelope> {
  static constexpr auto RULES = OPEN_REPLY;
  static void of(auto& envelope, auto& member) { member("error", envelope.error); }
};

}  // namespace vezuz_izev

namespace vezuz_izev::bridge_protocol {
namespace {

bool is_empty_or_printable(std::string_view text, std::size_t longest) {
  return text.empty() || is_printable_text(text, longest);
}

}  // namespace

template <class Record>
std::string write_record(const Record& record) {
  return write_json_record(record);
}

template <class Record>
JsonResult<Record> read_record(std::string_view body) {
  const auto json = parse_json(body);
  if (!json) return pass_on(json);
  return read_json_record<Record>(*json, {.records = JsonMembers<Record>::RULES});
}

#define CROSSES_THE_BRIDGE(Record)                  \
  template std::string write_record(const Record&); \
  template JsonResult<Record> read_record(std::string_view)

CROSSES_THE_BRIDGE(CatalogResponse);
CROSSES_THE_BRIDGE(LoginRequest);
CROSSES_THE_BRIDGE(LoginResponse);
CROSSES_THE_BRIDGE(AgentSignRequest);
CROSSES_THE_BRIDGE(SignResponse);
CROSSES_THE_BRIDGE(LogoutRequest);
CROSSES_THE_BRIDGE(LogoutResponse);
CROSSES_THE_BRIDGE(PrepareRequest);
CROSSES_THE_BRIDGE(PrepareResponse);
CROSSES_THE_BRIDGE(CompleteRequest);
CROSSES_THE_BRIDGE(CompleteResponse);
CROSSES_THE_BRIDGE(ErrorEnvelope);

bool is_printable_text(std::string_view text, std::size_t longest) {
  return !text.empty() && text.size() <= longest && !has_control_character(text);
}

bool is_sha256_hex(std::string_view text) {
  return text.size() == 64 && decode_hex(text);
}

bool has_valid_metadata(const CatalogToken& token) {
  return is_printable_text(token.token_id, 512) && is_printable_text(token.provider, 256) &&
         is_empty_or_printable(token.company_name, 1024) && is_printable_text(token.display_name, 1024) &&
         is_empty_or_printable(token.tax_code.value_or(""), 64) &&
         is_empty_or_printable(token.certificate_subject, 4096) &&
         is_empty_or_printable(token.certificate_serial, 1024) &&
         (!token.authentication_label || is_printable_text(*token.authentication_label, 256));
}

}  // namespace vezuz_izev::bridge_protocol
