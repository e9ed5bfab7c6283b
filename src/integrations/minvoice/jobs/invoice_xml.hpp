#pragma once

#include "foundation/crypto.hpp"
#include "signing/certificate_choice.hpp"
#include "xml-signing/xml_signing.hpp"

// The signature in the tax authority's e-invoice formats: RSA-SHA1 over one element and the signing time.
// Both steps block for as long as the document is large.
namespace vezuz_izev::minvoice {

enum class ProfileChoice {
  automatic,  // an invoice, ordinary or from a cash register, as its elements show
  declaration,
  ss04,  // the notice of erroneous invoices
  statement_seller,
  statement_buyer,
};

struct PreparedInvoiceSignature {
  std::string document_id;
  XmlCopy document;
  std::string signed_info;
  std::string signing_time_object;
  Sha1 signed_info_sha1;  // what the token signs
  bool cash_detected = false;
};

// The signed element is the one whose `Id` is exactly `document_id`; in a declaration it is "data". Every
// failure has the code "invalid_xml".
Result<PreparedInvoiceSignature> build_invoice_xmldsig(std::string document_id, std::string_view xml,
                                                       std::string_view signing_time, ProfileChoice choice);

Result<std::string> finish_invoice_xmldsig(PreparedInvoiceSignature prepared,
                                           std::string_view signature_base64,
                                           const SelectedCertificate& signer);

}  // namespace vezuz_izev::minvoice
