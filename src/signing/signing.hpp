#pragma once

#include "signing/certificate_choice.hpp"
#include "signing/request_steps.hpp"
#include "signing/results.hpp"

// The one road to a signature: origin, choice of token, approval, PIN, signature, record.
//
// Every request carries the cancellation signal of its connection. A caller may also drop a call at any
// point: the dialog closes, the PIN is wiped and the stored request is closed.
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

Task<Result<SignedDigest>> sign_digest(SignDigestRequest request);

// 32 bytes from canonical standard Base64.
Result<Sha256> decode_digest(std::string_view text);

// For pages that still ask for SHA-1. Only a local token signs.
struct LegacySha1Request {
  std::shared_ptr<SigningService> service;
  std::string origin;
  std::string client_request_id;
  std::optional<std::string> preferred_token_id;
  Sha1 digest{};
  std::optional<std::string> description;
  std::shared_ptr<CancellationSignal> cancellation;
};

Task<Result<SignedDigest>> sign_legacy_sha1_digest(LegacySha1Request request);

// 1 to 256 digests with one PIN, for D-Erazado's verified origins. Only a local token signs.
struct Sha1BatchRequest {
  std::shared_ptr<SigningService> service;
  std::string origin;
  std::string client_request_id;
  std::optional<std::string> preferred_token_id;
  std::vector<Sha1> digests;
  std::optional<std::string> description;
  std::shared_ptr<CancellationSignal> cancellation;
  StageReport report_stage = nullptr;
};

Task<Result<BatchSignatureResult>> sign_sha1_digest_batch(Sha1BatchRequest request);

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

// One document at a time in the whole program; another gets `token_busy` at once.
Task<Result<PdfSigningResult>> sign_pdf_for_origin(PdfSigningRequest request);

// For websites: the field is named after the client's identifier, a timestamp is added when one is
// configured.
Task<Result<PdfSigningResult>> sign_website_pdf(PdfSigningRequest request);

// The parts of the PDF flow that the holder of a shared token uses too.

// Held while one document is being signed.
class PdfSigningLock {
 public:
  static Result<PdfSigningLock> take(std::shared_ptr<SigningService> service);
  PdfSigningLock(PdfSigningLock&&) = default;
  PdfSigningLock& operator=(PdfSigningLock&&) = delete;
  ~PdfSigningLock();

 private:
  explicit PdfSigningLock(std::shared_ptr<SigningService> service) : service_(std::move(service)) {}
  std::shared_ptr<SigningService> service_;
};

Result<> check_pdf_bytes(ByteView pdf);
std::string signed_pdf_file_name(std::string_view name);

}  // namespace vezuz_izev
