#include "bridge-protocol/records.hpp"

#include <algorithm>
#include <array>

#include "foundation/encoding.hpp"
#include "foundation/json_record.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::bridge_protocol {
namespace {

constexpr JsonRecordRules REQUEST{.takes_arrays = true, .skips_unknown = false};
constexpr JsonRecordRules EXACT_REPLY{.skips_unknown = false};
constexpr JsonRecordRules OPEN_REPLY{.skips_unknown = true};

enum class Presence { required, defaulted };

// How a record stands on the wire, said once for its reader and its writer.
template <class Record>
struct Wire;

void caller_members(auto& member, auto& caller) {
  member("processId", caller.process_id);
  member("applicationName", caller.application_name);
  member("executablePath", caller.executable_path);
}

template <>
struct Wire<TokenSource> {
  static constexpr std::array WORDS{"local", "remote"};
};

template <>
struct Wire<TokenAuthentication> {
  static constexpr std::array WORDS{"usb_pin", "system_user_verification"};
};

template <>
struct Wire<CatalogToken> {
  static constexpr auto RULES = EXACT_REPLY;
  static void members(auto&& member, auto& token) {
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
struct Wire<CatalogResponse> {
  static constexpr auto RULES = EXACT_REPLY;
  static void members(auto&& member, auto& response) {
    member("protocolVersion", response.protocol_version);
    member("tokens", response.tokens);
  }
};

template <>
struct Wire<LoginRequest> {
  static constexpr auto RULES = REQUEST;
  static void members(auto&& member, auto& request) {
    member("protocolVersion", request.protocol_version);
    member("requestId", request.request_id);
    caller_members(member, request.caller);
    member("tokenId", request.token_id);
    member("certificateFingerprint", request.certificate_fingerprint);
    member("pinNonceBase64url", request.pin_nonce_base64url);
    member("encryptedPinBase64url", request.encrypted_pin_base64url);
    member("trustedPinEntry", request.trusted_pin_entry, Presence::defaulted);
  }
};

template <>
struct Wire<LoginResponse> {
  static constexpr auto RULES = EXACT_REPLY;
  static void members(auto&& member, auto& response) {
    member("leaseId", response.lease_id);
    member("expiresInSeconds", response.expires_in_seconds);
  }
};

template <>
struct Wire<AgentSignRequest> {
  static constexpr auto RULES = REQUEST;
  static void members(auto&& member, auto& request) {
    member("protocolVersion", request.protocol_version);
    member("requestId", request.request_id);
    member("leaseId", request.lease_id);
    caller_members(member, request.caller);
    member("mechanism", request.mechanism);
    member("digestBase64url", request.digest_base64url);
  }
};

template <>
struct Wire<SignResponse> {
  static constexpr auto RULES = EXACT_REPLY;
  static void members(auto&& member, auto& response) {
    member("signatureBase64url", response.signature_base64url);
    member("certificateFingerprint", response.certificate_fingerprint);
    member("algorithm", response.algorithm);
  }
};

template <>
struct Wire<LogoutRequest> {
  static constexpr auto RULES = REQUEST;
  static void members(auto&& member, auto& request) {
    member("protocolVersion", request.protocol_version);
    member("leaseId", request.lease_id);
    member("processId", request.process_id);
  }
};

template <>
struct Wire<LogoutResponse> {
  static constexpr auto RULES = EXACT_REPLY;
  static void members(auto&& member, auto& response) { member("loggedOut", response.logged_out); }
};

template <>
struct Wire<PrepareRequest> {
  static constexpr auto RULES = REQUEST;
  static void members(auto&& member, auto& request) {
    member("protocolVersion", request.protocol_version);
    member("requestId", request.request_id);
    caller_members(member, request.caller);
    member("mechanism", request.mechanism);
    member("tokenLabel", request.token_label);
    member("tokenSerial", request.token_serial);
    member("keyIdSha256", request.key_id_sha256);
    member("payloadSha256", request.payload_sha256);
  }
};

template <>
struct Wire<PrepareResponse> {
  static constexpr auto RULES = OPEN_REPLY;
  static void members(auto&& member, auto& response) {
    member("approved", response.approved);
    member("signingRequestId", response.signing_request_id);
  }
};

template <>
struct Wire<CompleteRequest> {
  static constexpr auto RULES = REQUEST;
  static void members(auto&& member, auto& request) {
    member("protocolVersion", request.protocol_version);
    member("signingRequestId", request.signing_request_id);
    member("success", request.success);
    member("signatureSha256", request.signature_sha256);
    member("errorCode", request.error_code);
  }
};

template <>
struct Wire<CompleteResponse> {
  static constexpr auto RULES = OPEN_REPLY;
  static void members(auto&& member, auto& response) { member("updated", response.updated); }
};

template <>
struct Wire<ServiceError> {
  static constexpr auto RULES = OPEN_REPLY;
  static void members(auto&& member, auto& error) {
    member("code", error.code);
    member("message", error.message);
  }
};

template <>
struct Wire<ErrorEnvelope> {
  static constexpr auto RULES = OPEN_REPLY;
  static void members(auto&& member, auto& envelope) { member("error", envelope.error); }
};

template <class Value>
concept IsRecord = requires { Wire<Value>::RULES; };
template <class Value>
concept IsList = std::same_as<Value, std::vector<typename Value::value_type>>;
template <class Value>
concept IsOptional = std::same_as<Value, std::optional<typename Value::value_type>>;

template <class Value>
Json to_json(const Value& value) {
  if constexpr (IsRecord<Value>) {
    JsonObject object;
    Wire<Value>::members(
        [&](const char* name, const auto& member, Presence = {}) { object.add(name, to_json(member)); },
        value);
    return object;
  } else if constexpr (IsList<Value>) {
    JsonArray array;
    for (const auto& element : value) array.push_back(to_json(element));
    return array;
  } else if constexpr (std::is_enum_v<Value>) {
    return Wire<Value>::WORDS[static_cast<std::size_t>(value)];
  } else {
    return value;
  }
}

template <class Value>
JsonResult<Value> from_json(const Json& json);

struct MemberReader {
  JsonRecord record;

  template <class Value>
  void operator()(const char* name, Value& value, Presence presence = Presence::required) {
    if constexpr (IsOptional<Value>)
      value = record.optional(name, from_json<typename Value::value_type>);
    else if (presence == Presence::defaulted)
      value = record.defaulted(name, from_json<Value>);
    else
      value = record.required(name, from_json<Value>);
  }
};

template <class Value>
JsonResult<Value> from_json(const Json& json) {
  if constexpr (IsRecord<Value>) {
    MemberReader reader{JsonRecord(json, "record", Wire<Value>::RULES)};
    Value value;
    Wire<Value>::members(reader, value);
    return reader.record.finish(std::move(value));
  } else if constexpr (IsList<Value>) {
    return json_list(from_json<typename Value::value_type>)(json);
  } else if constexpr (std::is_enum_v<Value>) {
    const auto& words = Wire<Value>::WORDS;
    const auto word = json.text() ? std::ranges::find(words, *json.text()) : words.end();
    if (word == words.end()) return std::unexpected(json_type_fault(json, "a known word"));
    return static_cast<Value>(word - words.begin());
  } else if constexpr (std::same_as<Value, bool>) {
    return json_boolean(json);
  } else if constexpr (std::integral<Value>) {
    return json_integer<Value>(json);
  } else {
    return json_text(json);
  }
}

bool is_empty_or_printable(std::string_view text, std::size_t longest) {
  return text.empty() || is_printable_text(text, longest);
}

}  // namespace

template <class Record>
std::string write_record(const Record& record) {
  return write_json(to_json(record));
}

template <class Record>
JsonResult<Record> read_record(std::string_view body) {
  const auto json = parse_json(body);
  if (!json) return pass_on(json);
  return from_json<Record>(*json);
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
