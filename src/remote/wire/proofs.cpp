#include "remote/wire/proofs.hpp"

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/running_digest.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr std::string_view HOLDER_CONNECT_PROOF_LABEL = "vezuz-izev/holder-connect/v3";
constexpr std::string_view SESSION_PROOF_LABEL = "vezuz-izev/session-proof/v3";
constexpr std::string_view DELEGATED_SESSION_PROOF_LABEL = "vezuz-izev/delegated-session-proof/v3";
constexpr std::string_view HOLDER_RESUME_PROOF_LABEL = "vezuz-izev/holder-resume/v3";
constexpr std::string_view REQUESTER_RESUME_PROOF_LABEL = "vezuz-izev/requester-resume/v3";
constexpr std::string_view OPERATION_APPROVAL_LABEL = "vezuz-izev/operation/v3";

constexpr std::size_t NONCE_SIZE = 32;

void append_big_endian(Bytes& target, std::integral auto number) {
  for (int shift = 8 * (sizeof number - 1); shift >= 0; shift -= 8)
    target.push_back(static_cast<std::uint8_t>(number >> shift));
}

void append_field(Bytes& target, ByteView bytes) {
  append_big_endian(target, static_cast<std::uint32_t>(bytes.size()));
  append_bytes(target, bytes);
}

void append_field(Bytes& target, const std::string& text) {
  append_field(target, as_bytes(text));
}

void append_field(Bytes& target, std::integral auto number) {
  append_big_endian(target, std::uint32_t{sizeof number});
  append_big_endian(target, number);
}

// The label, a zero, and each field behind its length; so no two lists of fields give the same bytes.
Bytes transcript(std::string_view label, const auto&... fields) {
  Bytes bytes = copy_bytes(as_bytes(label));
  bytes.push_back(0);
  (append_field(bytes, fields), ...);
  return bytes;
}

Bytes challenge_transcript(std::string_view label, const HolderChallenge& challenge, const auto&... more) {
  return transcript(label, challenge.request_hash, challenge.session_id, challenge.nonce_base64url, more...);
}

Bytes resume_transcript(std::string_view label, const HolderResume& resume) {
  return transcript(label, resume.request_hash, resume.session_id, resume.nonce_base64url,
                    resume.expected_sequence, resume.remaining_signatures, resume.expires_at);
}

bool proof_texts_equal(std::string_view expected, std::string_view received) {
  return equal_in_constant_time(as_bytes(expected), as_bytes(received));
}

}  // namespace

std::string random_base64url(std::size_t bytes) {
  Bytes chance(bytes);
  random_bytes(chance);
  return base64url(chance);
}

std::string new_nonce() {
  return random_base64url(NONCE_SIZE);
}

std::string holder_connect_proof(ByteView secret, const HolderChallenge& challenge) {
  return base64url(hmac_sha256(secret, challenge_transcript(HOLDER_CONNECT_PROOF_LABEL, challenge)));
}

std::string holder_resume_proof(ByteView secret, const HolderResume& resume) {
  return base64url(hmac_sha256(secret, resume_transcript(HOLDER_RESUME_PROOF_LABEL, resume)));
}

bool verify_holder_connect_proof(ByteView secret, const HolderChallenge& challenge) {
  return proof_texts_equal(holder_connect_proof(secret, challenge), challenge.holder_proof_base64url);
}

bool verify_holder_resume_proof(ByteView secret, const HolderResume& resume) {
  return proof_texts_equal(holder_resume_proof(secret, resume), resume.holder_proof_base64url);
}

Bytes session_proof_transcript(const HolderChallenge& challenge) {
  return challenge_transcript(SESSION_PROOF_LABEL, challenge, challenge.expires_at);
}

Bytes delegated_session_proof_transcript(const HolderChallenge& challenge, ByteView session_key) {
  return challenge_transcript(DELEGATED_SESSION_PROOF_LABEL, challenge, challenge.expires_at, session_key);
}

Bytes requester_resume_transcript(const HolderResume& resume) {
  return resume_transcript(REQUESTER_RESUME_PROOF_LABEL, resume);
}

Bytes operation_approval_transcript(const OperationEnvelope& envelope) {
  return transcript(OPERATION_APPROVAL_LABEL, serialize_operation_envelope(envelope));
}

std::string digest_payload_hash(const Sha256& digest) {
  return hex_upper(sha256(digest));
}

std::string pdf_payload_hash(ByteView pdf, VisualSignatureMode mode, std::string_view signature_id) {
  const std::string options = '\0' + write_json(JsonArray{mode_name(mode), signature_id});
  RunningSha256 hash;
  hash.add(pdf);
  hash.add(as_bytes(options));
  return hex_upper(hash.finish());
}

}  // namespace vezuz_izev::remote
