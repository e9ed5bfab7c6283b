#pragma once

#include "document-signing/pdf.hpp"
#include "drivers/token_driver.hpp"

// What the adapter makes of certificates and signatures.
namespace vezuz_izev {

ServiceError blocking_worker_error(std::string_view what_happened);

// What every list says of a certificate, wherever its token is.
DriverCertificate driver_certificate(const std::string& name_space, const Certificate& certificate);

// Nothing for a certificate that has expired or cannot be read.
std::optional<TokenCertificateEntry> driver_certificate_entry(DriverCertificate certificate, UtcTime now);

Result<DriverCertificate> find_valid_local_certificate(const std::vector<DriverCertificate>& certificates,
                                                       std::string_view token_id, UtcTime now);

// How a signature looks in a PDF. The EFY portal asks for a form of its own.
PdfSignatureOptions viri_legacy_pdf_appearance(std::string field_name, const DriverCertificate& certificate,
                                               bool efy_appearance, VisualSignatureMode visual_signature_mode,
                                               UtcTime now);

Result<TokenSignature> expect_single_signature(Result<std::vector<TokenSignature>> signatures);

}  // namespace vezuz_izev
