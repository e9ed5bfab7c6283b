#pragma once

#include "foundation/crypto.hpp"
#include "integrations/dvc/documents.hpp"

// The plug-in's own kind of XML signature. It names exclusive canonicalisation, but digests the inclusive
// form, with comments, of each text as it is cut out. We do the same, without having seen the portals' server
// check one; a strict verifier refuses the result where the document has namespaces.
namespace vezuz_izev::dvc {

struct PreparedTaxPortalSignature {
  XmlCopy document;
  std::string signed_info;  // as it will stand in the signature
  std::string time_stamp;
  Sha256 digest;  // for the token
};

Result<PreparedTaxPortalSignature> prepare_tax_portal_signature(NormalizedXml xml, UtcTime now);

// The signed document.
Result<std::string> finish_tax_portal_signed_xml(PreparedTaxPortalSignature prepared,
                                                 std::string_view signature_base64,
                                                 const Certificate& certificate);

}  // namespace vezuz_izev::dvc
