#pragma once

#include "remote/wire/messages.hpp"

// How each end shows that it is the one the link was for. The holder knows the link's secret, the requester
// has the private half of the link's key. Each function passes over the proof that its message carries.
namespace vezuz_izev::remote {

std::string random_base64url(std::size_t bytes);
std::string new_nonce();

// ---- The holder's proofs, in Base64URL

std::string holder_connect_proof(ByteView secret, const HolderChallenge& challenge);
std::string holder_resume_proof(ByteView secret, const HolderResume& resume);

bool verify_holder_connect_proof(ByteView secret, const HolderChallenge& challenge);
bool verify_holder_resume_proof(ByteView secret, const HolderResume& resume);

// ---- What the requester signs

Bytes session_proof_transcript(const HolderChallenge& challenge);
Bytes delegated_session_proof_transcript(const HolderChallenge& challenge, ByteView session_key);
Bytes requester_resume_transcript(const HolderResume& resume);
Bytes operation_approval_transcript(const OperationEnvelope& envelope);

// ---- What binds an envelope to its payload

std::string digest_payload_hash(const Sha256& digest);
std::string pdf_payload_hash(ByteView pdf, VisualSignatureMode mode, std::string_view signature_id);

}  // namespace vezuz_izev::remote
