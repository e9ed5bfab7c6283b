#pragma once

#include "signing/certificate_choice.hpp"
#include "signing/request_steps.hpp"
#include "signing/results.hpp"

// The one road to a signature: origin, choice of token, approval, PIN, signature, record.
//
// Every caller brings the cancellation signal of its connection. A caller may also drop a call at any
// point: the dialog closes, the PIN is wiped and the stored request is closed.
namespace vezuz_izev {

Task<Result<SignedDigest>> sign_digest(Caller caller, std::string digest_base64);

// 32 bytes from canonical standard Base64.
Result<Sha256> decode_digest(std::string_view text);

// For pages that still ask for SHA-1. Only a local token signs.
Task<Result<SignedDigest>> sign_legacy_sha1_digest(Caller caller, Sha1 digest);

// 1 to 256 digests with one PIN, for D-Erazado's verified origins. Only a local token signs.
Task<Result<BatchSignatureResult>> sign_sha1_digest_batch(Caller caller, std::vector<Sha1> digests,
                                                          StageReport report_stage = nullptr);

// 1 to 256 SHA-256 digests in Base64 with one PIN, for VIRI's origins. Nobody is asked which token signs: it
// is the one whose certificate has this serial.
Task<Result<BatchSignatureResult>> sign_viri_batch(Caller caller, std::string serial,
                                                   std::vector<std::string> digests_base64);

inline constexpr std::size_t LARGEST_PDF = 25 << 20;

enum class TimestampMode : std::uint8_t { automatic, never, operator_choice };

struct PdfSigningRequest {
  Bytes pdf;
  std::string signature_id;  // names the signature field
  std::string file_name;
  bool efy_appearance = false;
  VisualSignatureMode visual_signature_mode = VisualSignatureMode::automatic;
  TimestampMode timestamp_mode = TimestampMode::automatic;
};

// One document at a time; another gets `token_busy` a moment later. A stranger's holds up strangers only.
Task<Result<PdfSigningResult>> sign_pdf_for_origin(Caller caller, PdfSigningRequest request);

// For websites: the field is named after the client's identifier, a timestamp is added when one is
// configured.
Task<Result<PdfSigningResult>> sign_website_pdf(Caller caller, Bytes pdf, std::string file_name);

// The parts of the PDF flow that the holder of a shared token uses too.

// Held while one document is being signed. A stranger's does not hold up those of people we know, and what is
// still being cleared away after its caller has gone holds up nobody.
class PdfSigningLock {
 public:
  static Result<PdfSigningLock> take(const Caller& caller, bool is_known);

 private:
  explicit PdfSigningLock(std::shared_ptr<const PdfCaller> holder) : holder_(std::move(holder)) {}
  std::shared_ptr<const PdfCaller> holder_;
};

Result<> check_pdf_bytes(ByteView pdf);
std::string signed_pdf_file_name(std::string_view name);
PdfSigningResult pdf_signing_result(SignedPdf document, std::string request_id,
                                    std::string_view unsigned_name);

}  // namespace vezuz_izev
