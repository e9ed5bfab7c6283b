#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/json.hpp"
#include "foundation/result.hpp"

// The bodies that cross the bridge. Whoever reads one judges its values; the rules that both ends apply stand
// at the end.
namespace vezuz_izev::bridge_protocol {

inline constexpr std::uint8_t PROTOCOL_VERSION = 1;

inline constexpr std::string_view RSA_PKCS_MECHANISM = "CKM_RSA_PKCS";
inline constexpr std::string_view SHA256_RSA_PKCS_MECHANISM = "CKM_SHA256_RSA_PKCS";

// The application as its module describes it. Nobody checks this, and the window says so.
struct ReportedCaller {
  std::uint32_t process_id = 0;
  std::string application_name;
  std::optional<std::string> executable_path;

  bool operator==(const ReportedCaller&) const = default;
};

enum class TokenSource { local, remote };
enum class TokenAuthentication { usb_pin, system_user_verification };

struct CatalogToken {
  std::string token_id;
  std::string provider;
  std::string company_name;
  std::string display_name;
  std::optional<std::string> tax_code;
  std::string certificate_subject;
  std::string certificate_serial;
  std::string certificate_fingerprint;
  std::string certificate_der_base64url;
  TokenSource source = TokenSource::local;
  TokenAuthentication authentication = TokenAuthentication::usb_pin;
  std::optional<std::string> authentication_label;
  std::optional<std::int64_t> quota_remaining;
  std::uint64_t min_pin_len = 0;
  std::uint64_t max_pin_len = 0;
  std::vector<std::string> mechanisms;
};

struct CatalogResponse {
  std::uint8_t protocol_version = PROTOCOL_VERSION;
  std::vector<CatalogToken> tokens;
};

struct LoginRequest {
  std::uint8_t protocol_version = PROTOCOL_VERSION;
  std::string request_id;
  ReportedCaller caller;
  std::string token_id;
  std::string certificate_fingerprint;
  std::optional<std::string> pin_nonce_base64url;
  std::optional<std::string> encrypted_pin_base64url;
  bool trusted_pin_entry = false;  // the agent is to ask for the PIN in its own window
};

struct LoginResponse {
  std::string lease_id;
  std::uint64_t expires_in_seconds = 0;
};

struct AgentSignRequest {
  std::uint8_t protocol_version = PROTOCOL_VERSION;
  std::string request_id;
  std::string lease_id;
  ReportedCaller caller;
  std::string mechanism;
  std::string digest_base64url;
};

struct SignResponse {
  std::string signature_base64url;
  std::string certificate_fingerprint;
  std::string algorithm;
};

struct LogoutRequest {
  std::uint8_t protocol_version = PROTOCOL_VERSION;
  std::string lease_id;
  std::uint32_t process_id = 0;
};

struct LogoutResponse {
  bool logged_out = false;
};

// A module that drives the token itself announces a signature with this, and reports its outcome with the
// next.
struct PrepareRequest {
  std::uint8_t protocol_version = PROTOCOL_VERSION;
  std::string request_id;
  ReportedCaller caller;
  std::string mechanism;
  std::string token_label;
  std::string token_serial;
  std::string key_id_sha256;
  std::string payload_sha256;
};

struct PrepareResponse {
  bool approved = false;
  std::string signing_request_id;
};

struct CompleteRequest {
  std::uint8_t protocol_version = PROTOCOL_VERSION;
  std::string signing_request_id;
  bool success = false;
  std::optional<std::string> signature_sha256;
  std::optional<std::string> error_code;
};

struct CompleteResponse {
  bool updated = false;
};

struct ErrorEnvelope {
  ServiceError error;
};

// Both are there for every request and response above, and for the envelope.

// Compact, with every member in the order given here and null for what is absent.
template <class Record>
std::string write_record(const Record& record);

// Refuses repeated members, and unknown ones except in the last three kinds of reply. A request may also be
// an array of its values.
template <class Record>
JsonResult<Record> read_record(std::string_view body);

inline constexpr std::size_t MAX_CATALOG_TOKENS = 256;
inline constexpr std::size_t MAX_CERTIFICATE_SIZE = 65536;

// 1 to `longest` bytes without a control character.
bool is_printable_text(std::string_view text, std::size_t longest);

bool is_sha256_hex(std::string_view text);  // 64 digits in either case

// Whether the texts that describe the token are printable and within their bounds.
bool has_valid_metadata(const CatalogToken& token);

}  // namespace vezuz_izev::bridge_protocol
