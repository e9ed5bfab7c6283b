#include "remote/wire/messages.hpp"

#include "foundation/json_members.hpp"

namespace vezuz_izev {

using namespace remote;

template <>
struct JsonForm<DocumentText> {
  static void write(std::string& target, const DocumentText& text) {
    target.reserve(target.size() + text->size() + 4096);  // or the members behind it would move it all
    append_json_string(target, *text);
  }
  static JsonResult<DocumentText> read(const Json& json, const JsonMemberRules&) {
    auto text = json_text(json);
    if (!text) return pass_on(text);
    return std::make_shared<const std::string>(std::move(*text));
  }
};

// Written "manual"; read also as {"manual":null} and {"manual":{}}.
template <>
struct JsonForm<VisualSignatureMode> {
  static void write(std::string& target, VisualSignatureMode mode) {
    append_json_string(target, mode_name(mode));
  }
  static JsonResult<VisualSignatureMode> read(const Json& json, const JsonMemberRules&) {
    const std::string* name = json.text();
    if (json.object() && json.object()->members().size() == 1) {
      const JsonMember& only = json.object()->members().front();
      if (only.value.is_null() || (only.value.object() && only.value.object()->members().empty()))
        name = &only.name;
    }
    for (const auto mode : {VisualSignatureMode::automatic, VisualSignatureMode::manual})
      if (name && *name == mode_name(mode)) return mode;
    return std::unexpected(json_type_fault(json, "a visual signature mode"));
  }
};

template <>
struct JsonMembers<CertificateIdentity> {
  static void of(auto& certificate, auto& member) {
    member("subject", certificate.subject);
    member("serial", certificate.serial);
    member("sha256Fingerprint", certificate.sha256_fingerprint);
  }
};

template <>
struct JsonMembers<RemoteTokenWire> {
  static void of(auto& token, auto& member) {
    member("tokenId", token.token_id);
    member("provider", token.provider);
    member("companyName", token.company_name);
    member("displayName", token.display_name);
    member("taxCode", token.tax_code, LEFT_OUT_WHEN_ABSENT);
    member("certificateSubject", token.certificate_subject);
    member("certificateSerial", token.certificate_serial);
    member("certificateFingerprint", token.certificate_fingerprint);
    member("certificateNotAfter", token.certificate_not_after, LEFT_OUT_WHEN_ABSENT);
    member("certificateDerBase64", token.certificate_der_base64, READ_WHOLE);
    member("status", token.status);
  }
};

template <>
struct JsonMembers<OperationEnvelope> {
  static void of(auto& envelope, auto& member) {
    member("protocolVersion", envelope.protocol_version);
    member("sessionId", envelope.session_id);
    member("sequence", envelope.sequence);
    member("requestId", envelope.request_id);
    member("origin", envelope.origin);
    member("tokenId", envelope.token_id);
    member("operation", envelope.operation);
    member("payloadSha256", envelope.payload_sha256);
    member("createdAt", envelope.created_at);
  }
};

template <>
struct JsonMembers<HolderChallenge> {
  static constexpr std::string_view TYPE = "holder_challenge";
  static void of(auto& message, auto& member) {
    member("request_id", message.request_id);
    member("session_id", message.session_id);
    member("request_hash", message.request_hash);
    member("nonce_base64url", message.nonce_base64url);
    member("expires_at", message.expires_at);
    member("holder_proof_base64url", message.holder_proof_base64url);
  }
};

template <>
struct JsonMembers<RequesterProof> {
  static constexpr std::string_view TYPE = "requester_proof";
  static void of(auto& message, auto& member) {
    member("request_id", message.request_id);
    member("session_id", message.session_id);
    member("session_approval_key_base64url", message.session_approval_key_base64url, LEFT_OUT_WHEN_ABSENT);
    member("signature_base64url", message.signature_base64url);
  }
};

template <>
struct JsonMembers<SessionAccepted> {
  static constexpr std::string_view TYPE = "session_accepted";
  static void of(auto& message, auto& member) {
    member("session_id", message.session_id);
    member("expires_at", message.expires_at);
    member("max_signatures", message.max_signatures);
  }
};

template <>
struct JsonMembers<HolderResume> {
  static constexpr std::string_view TYPE = "holder_resume";
  static void of(auto& message, auto& member) {
    member("request_id", message.request_id);
    member("session_id", message.session_id);
    member("request_hash", message.request_hash);
    member("nonce_base64url", message.nonce_base64url);
    member("expected_sequence", message.expected_sequence);
    member("remaining_signatures", message.remaining_signatures);
    member("expires_at", message.expires_at);
    member("holder_proof_base64url", message.holder_proof_base64url);
  }
};

template <>
struct JsonMembers<RequesterResumeProof> {
  static constexpr std::string_view TYPE = "requester_resume_proof";
  static void of(auto& message, auto& member) {
    member("session_id", message.session_id);
    member("nonce_base64url", message.nonce_base64url);
    member("expected_sequence", message.expected_sequence);
    member("signature_base64url", message.signature_base64url);
  }
};

template <>
struct JsonMembers<SessionResumed> {
  static constexpr std::string_view TYPE = "session_resumed";
  static void of(auto& message, auto& member) {
    member("session_id", message.session_id);
    member("expected_sequence", message.expected_sequence);
    member("remaining_signatures", message.remaining_signatures);
    member("expires_at", message.expires_at);
  }
};

template <>
struct JsonMembers<TokenSnapshot> {
  static constexpr std::string_view TYPE = "token_snapshot";
  static void of(auto& message, auto& member) {
    member("session_id", message.session_id);
    member("revision", message.revision);
    member("remaining_signatures", message.remaining_signatures);
    member("expires_at", message.expires_at);
    member("tokens", message.tokens);
  }
};

template <>
struct JsonMembers<RequesterBusy> {
  static constexpr std::string_view TYPE = "requester_busy";
  static void of(auto& message, auto& member) {
    member("session_id", message.session_id);
    member("until", message.until);
  }
};

template <>
struct JsonMembers<SignDigest> {
  static constexpr std::string_view TYPE = "sign_digest";
  static void of(auto& message, auto& member) {
    member("envelope", message.envelope);
    member("digest_base64", message.digest_base64);
    member("description", message.description);
    member("approval_signature_base64url", message.approval_signature_base64url);
  }
};

template <>
struct JsonMembers<SignPdf> {
  static constexpr std::string_view TYPE = "sign_pdf";
  static void of(auto& message, auto& member) {
    member("envelope", message.envelope);
    member("file_name", message.file_name);
    member("pdf_base64", message.pdf_base64);
    member("description", message.description);
    member("visual_signature_mode", message.visual_signature_mode, MAY_BE_MISSING);
    member("signature_id", message.signature_id);
    member("approval_signature_base64url", message.approval_signature_base64url);
  }
};

template <>
struct JsonMembers<DigestResult> {
  static constexpr std::string_view TYPE = "digest_result";
  static void of(auto& message, auto& member) {
    member("sequence", message.sequence);
    member("request_id", message.request_id);
    member("signature_base64", message.signature_base64);
    member("certificate", message.certificate);
    member("algorithm", message.algorithm);
    member("remaining_signatures", message.remaining_signatures);
  }
};

template <>
struct JsonMembers<PdfResult> {
  static constexpr std::string_view TYPE = "pdf_result";
  static void of(auto& message, auto& member) {
    member("sequence", message.sequence);
    member("request_id", message.request_id);
    member("pdf_base64", message.pdf_base64);
    member("file_name", message.file_name);
    member("company_name", message.company_name);
    member("page_number", message.page_number);
    member("field_name", message.field_name);
    member("certificate", message.certificate);
    member("algorithm", message.algorithm);
    member("remaining_signatures", message.remaining_signatures);
  }
};

template <>
struct JsonMembers<Error> {
  static constexpr std::string_view TYPE = "error";
  static void of(auto& message, auto& member) {
    member("sequence", message.sequence, LEFT_OUT_WHEN_ABSENT);
    member("request_id", message.request_id);
    member("code", message.code);
    member("message", message.message);
  }
};

template <>
struct JsonMembers<Close> {
  static constexpr std::string_view TYPE = "close";
  static void of(auto& message, auto& member) { member("reason", message.reason); }
};

}  // namespace vezuz_izev

namespace vezuz_izev::remote {
namespace {

template <class Message>
std::string write_message(const Message& message) {
  std::string text = "{";
  JsonMemberWriter member(text);
  member("type", std::string(JsonMembers<Message>::TYPE));
  JsonMembers<Message>::of(message, member);
  text += '}';
  return text;
}

// Tries the kinds from this one on.
template <std::size_t kind = 0>
std::optional<RemoteMessage> read_message(std::string_view type, const Json& json) {
  using Message = std::variant_alternative_t<kind, RemoteMessage>;
  if (type == JsonMembers<Message>::TYPE) {
    auto message = read_json_record<Message>(json, {.longest_text = LONGEST_READ_TEXT});
    if (message) return std::move(*message);
  } else if constexpr (kind + 1 < std::variant_size_v<RemoteMessage>) {
    return read_message<kind + 1>(type, json);
  }
  return std::nullopt;
}

}  // namespace

std::string serialize_remote_message(const RemoteMessage& message) {
  return std::visit([](const auto& kind) { return write_message(kind); }, message);
}

std::optional<RemoteMessage> deserialize_remote_message(std::string_view text) {
  const auto json = parse_json(text);
  if (!json) return std::nullopt;
  JsonRecord record(*json, "RemoteMessage");
  const auto type = record.finish(record.required("type", json_text));
  return type ? read_message(*type, *json) : std::nullopt;
}

std::string serialize_operation_envelope(const OperationEnvelope& envelope) {
  return write_json_record(envelope);
}

std::string_view mode_name(VisualSignatureMode mode) {
  return mode == VisualSignatureMode::manual ? "manual" : "automatic";
}

}  // namespace vezuz_izev::remote
