#include "signing/results.hpp"

#include <algorithm>

#include "foundation/encoding.hpp"

namespace vezuz_izev {

JsonObject certificate_identity_json(const CertificateIdentity& certificate) {
  return {{"subject", certificate.subject},
          {"serial", certificate.serial},
          {"sha256Fingerprint", certificate.sha256_fingerprint}};
}

JsonObject signed_digest_record(const SignedDigest& result) {
  return {{"signingRequestId", result.signing_request_id},
          {"signatureBase64", result.signature_base64},
          {"certificate", certificate_identity_json(result.certificate)},
          {"algorithm", result.algorithm}};
}

JsonObject signed_pdf_record(const PdfSigningResult& result) {
  return {{"signingRequestId", result.signing_request_id},
          {"fileName", result.file_name},
          {"byteLength", result.pdf.size()},
          {"companyName", result.company_name},
          {"pageNumber", result.page_number},
          {"fieldName", result.field_name},
          {"certificate", certificate_identity_json(result.certificate)},
          {"algorithm", result.algorithm}};
}

std::string signed_digest_json(const SignedDigest& result) {
  return write_json(signed_digest_record(result));
}

std::string write_batch_signature_result(const BatchSignatureResult& result) {
  return write_json(JsonObject{{"signingRequestId", result.signing_request_id},
                               {"signaturesBase64", result.signatures_base64},
                               {"certificate", certificate_identity_json(result.certificate)},
                               {"algorithm", result.algorithm}});
}

std::string write_pdf_signing_result(const PdfSigningResult& result) {
  return write_json(signed_pdf_record(result));
}

bool signatures_differ_from_signer(const std::vector<TokenSignature>& signatures,
                                   const CertificateIdentity& signer, std::string_view algorithm) {
  return std::ranges::any_of(signatures, [&](const TokenSignature& signature) {
    return signature.signer() != signer || signature.algorithm != algorithm;
  });
}

std::vector<std::string> signatures_to_base64(const std::vector<TokenSignature>& signatures) {
  std::vector<std::string> texts;
  texts.reserve(signatures.size());
  for (const TokenSignature& signature : signatures) texts.push_back(base64(signature.signature));
  return texts;
}

}  // namespace vezuz_izev
