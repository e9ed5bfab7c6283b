#pragma once

#include "signing/service.hpp"

// The one road to a signature: origin, choice of token, approval, PIN, signature, record.
namespace vezuz_izev {

struct SignDigestRequest {
  std::shared_ptr<SigningService> service;
  std::string origin;
  std::string client_request_id;  // with the origin it is bound to one payload
  std::optional<std::string> preferred_token_id;
  std::string digest_base64;
  std::optional<std::string> description;
  std::shared_ptr<CancellationSignal> cancel;
};

struct SignedDigest {
  std::string signing_request_id;
  std::string signature_base64;
  CertificateIdentity certificate;
  std::string algorithm;
};

Task<Result<SignedDigest>> sign_digest(SignDigestRequest request);

enum class TimestampMode : std::uint8_t { automatic, never, operator_choice };

struct PdfSigningRequest {
  Bytes pdf;
  std::string signature_id;  // names the signature field
  std::optional<std::string> description;
  std::shared_ptr<SigningService> service;
  std::string origin;
  std::string client_request_id;
  std::optional<std::string> preferred_token_id;
  std::string file_name;
  std::shared_ptr<CancellationSignal> cancellation;
  bool efy_appearance = false;
  VisualSignatureMode visual_signature_mode = VisualSignatureMode::automatic;
  TimestampMode timestamp_mode = TimestampMode::automatic;
};

struct PdfSigningResult {
  Bytes pdf;
  std::string signing_request_id;
  std::string file_name;
  std::string company_name;
  std::uint32_t page_number = 0;
  std::string field_name;
  CertificateIdentity certificate;
  std::string algorithm;
};

Task<Result<PdfSigningResult>> sign_pdf_for_origin(PdfSigningRequest request);

// For websites: the field is named after the client's identifier, a timestamp is added when one is configured.
Task<Result<PdfSigningResult>> sign_website_pdf(PdfSigningRequest request);

// Local tokens first, then by name. Reads the tokens only when none is known.
Task<Result<std::vector<TokenCertificateEntry>>> list_available_tokens(SigningService& service);
Task<Result<std::vector<TokenCertificateEntry>>> refresh_token_list(SigningService& service);

}  // namespace vezuz_izev
