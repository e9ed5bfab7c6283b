#pragma once

#include "foundation/certificate.hpp"
#include "integrations/dvc/requests.hpp"
#include "net/http.hpp"
#include "signing/confirmation.hpp"

// Every value is a text, and every record has an order of its own.
namespace vezuz_izev::dvc {

HttpResponse tax_portal_refusal(unsigned status, std::string_view code);

std::string tax_portal_failure_reply(const TaxPortalFailure& failure);

std::string tax_portal_version_reply();
std::string tax_portal_certificate_reply(const Certificate& certificate);
std::string tax_portal_file_reply(const FileChoice& file);
std::string tax_portal_sign_reply(std::string_view signed_form, const Certificate& certificate);
std::string tax_portal_code_reply();                               // a declaration is signed
std::string tax_portal_pin_reply(std::string_view document_code);  // it is uploaded; no PIN, despite the key

}  // namespace vezuz_izev::dvc
