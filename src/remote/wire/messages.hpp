#pragma once

#include <memory>
#include <variant>

#include "drivers/records.hpp"
#include "remote/wire/unix_time.hpp"

// All that holder and requester say to each other, one JSON object in a text frame. Reading checks the shape
// only; what a value means is for the sessions to judge.
namespace vezuz_izev::remote {

// A document in Base64. Messages are kept to be sent again, and their copies share it.
using DocumentText = std::shared_ptr<const std::string>;

// ---- Beginning a session

inline constexpr UnixSeconds CHALLENGE_SECONDS = 30;

struct HolderChallenge {
  std::string request_id;
  std::string session_id;
  std::string request_hash;
  std::string nonce_base64url;
  UnixSeconds expires_at = 0;  // of the challenge
  std::string holder_proof_base64url;
};

struct RequesterProof {
  std::string request_id;
  std::string session_id;
  std::optional<std::string> session_approval_key_base64url;  // approves in place of the link's key
  std::string signature_base64url;
};

struct SessionAccepted {
  std::string session_id;
  UnixSeconds expires_at = 0;
  std::uint32_t max_signatures = 0;
};

// ---- Taking it up again on a new connection

struct HolderResume {
  std::string request_id;
  std::string session_id;
  std::string request_hash;
  std::string nonce_base64url;
  std::uint64_t expected_sequence = 0;
  std::uint32_t remaining_signatures = 0;
  UnixSeconds expires_at = 0;
  std::string holder_proof_base64url;
};

struct RequesterResumeProof {
  std::string session_id;
  std::string nonce_base64url;
  std::uint64_t expected_sequence = 0;
  std::string signature_base64url;
};

struct SessionResumed {
  std::string session_id;
  std::uint64_t expected_sequence = 0;
  std::uint32_t remaining_signatures = 0;
  UnixSeconds expires_at = 0;

  bool operator==(const SessionResumed&) const = default;
};

// ---- Within it

inline constexpr std::size_t LONGEST_TOKEN_ID = 256;

struct RemoteTokenWire {
  std::string token_id;
  std::string provider;
  std::string company_name;
  std::string display_name;
  std::optional<std::string> tax_code;
  std::string certificate_subject;
  std::string certificate_serial;
  std::string certificate_fingerprint;
  std::optional<std::string> certificate_not_after;
  std::string certificate_der_base64;
  std::string status;
};

struct TokenSnapshot {
  std::string session_id;
  std::uint64_t revision = 0;
  std::uint32_t remaining_signatures = 0;
  UnixSeconds expires_at = 0;
  std::vector<RemoteTokenWire> tokens;
};

inline constexpr UnixSeconds BUSY_SECONDS = 150;

// The requester's person is being asked.
struct RequesterBusy {
  std::string session_id;
  UnixSeconds until = 0;
};

// What the requester's approval covers.
struct OperationEnvelope {
  std::uint8_t protocol_version = 0;
  std::string session_id;
  std::uint64_t sequence = 0;
  std::string request_id;
  std::string origin;
  std::string token_id;
  std::string operation;
  std::string payload_sha256;
  UnixSeconds created_at = 0;
};

struct SignDigest {
  static constexpr std::string_view OPERATION = "sign_digest";

  OperationEnvelope envelope;
  std::string digest_base64;
  std::optional<std::string> description;
  std::string approval_signature_base64url;
};

struct SignPdf {
  static constexpr std::string_view OPERATION = "sign_pdf";

  OperationEnvelope envelope;
  std::string file_name;
  DocumentText pdf_base64;
  std::optional<std::string> description;
  VisualSignatureMode visual_signature_mode = VisualSignatureMode::automatic;
  std::string signature_id;
  std::string approval_signature_base64url;
};

struct DigestResult {
  std::uint64_t sequence = 0;
  std::string request_id;
  std::string signature_base64;
  CertificateIdentity certificate;
  std::string algorithm;
  std::uint32_t remaining_signatures = 0;
};

struct PdfResult {
  std::uint64_t sequence = 0;
  std::string request_id;
  DocumentText pdf_base64;
  std::string file_name;
  std::string company_name;
  std::uint32_t page_number = 0;
  std::string field_name;
  CertificateIdentity certificate;
  std::string algorithm;
  std::uint32_t remaining_signatures = 0;
};

struct Error {
  std::optional<std::uint64_t> sequence;  // only when the failure used that number up
  std::optional<std::string> request_id;
  std::string code;
  std::string message;
};

struct Close {
  std::string reason;
};

using RemoteMessage = std::variant<HolderChallenge, RequesterProof, SessionAccepted, HolderResume,
                                   RequesterResumeProof, SessionResumed, TokenSnapshot, RequesterBusy,
                                   SignDigest, SignPdf, DigestResult, PdfResult, Error, Close>;

// In characters. Longer texts are cut, as they end up in the window and in the history; documents and
// certificates are read whole.
inline constexpr std::size_t LONGEST_READ_TEXT = 2048;

std::string serialize_remote_message(const RemoteMessage& message);

// Unknown members are passed over; one that is missing, repeated or of the wrong kind gives nothing.
std::optional<RemoteMessage> deserialize_remote_message(std::string_view text);

std::string serialize_operation_envelope(const OperationEnvelope& envelope);

std::string_view mode_name(VisualSignatureMode mode);

}  // namespace vezuz_izev::remote
