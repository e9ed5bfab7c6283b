#pragma once

#include "drivers/records.hpp"
#include "foundation/json.hpp"

// What a finished signature gives its caller, and the JSON that the store keeps of it.
namespace vezuz_izev {

struct SignedDigest {
  std::string signing_request_id;
  std::string signature_base64;
  CertificateIdentity certificate;
  std::string algorithm;
};

struct BatchSignatureResult {
  std::string signing_request_id;
  std::vector<std::string> signatures_base64;  // in the order of the digests
  CertificateIdentity certificate;
  std::string algorithm;
};

struct PdfSigningResult {
  Bytes pdf;  // not in the JSON
  std::string signing_request_id;
  std::string file_name;
  std::string company_name;
  std::uint32_t page_number = 0;
  std::string field_name;
  CertificateIdentity certificate;
  std::string algorithm;
};

// Members in the order in which the store keeps them.
JsonObject certificate_identity_json(const CertificateIdentity& certificate);
JsonObject signed_digest_record(const SignedDigest& result);
JsonObject signed_pdf_record(const PdfSigningResult& result);

// What the store keeps.
std::string signed_digest_json(const SignedDigest& result);
std::string write_batch_signature_result(const BatchSignatureResult& result);
std::string write_pdf_signing_result(const PdfSigningResult& result);

// True when one of the signatures comes from another certificate or algorithm.
bool signatures_differ_from_signer(const std::vector<TokenSignature>& signatures,
                                   const CertificateIdentity& signer, std::string_view algorithm);
std::vector<std::string> signatures_to_base64(const std::vector<TokenSignature>& signatures);

}  // namespace vezuz_izev
