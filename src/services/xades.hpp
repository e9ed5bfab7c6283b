#pragma once

#include "foundation/result.hpp"
#include "xml-signing/xml_signing.hpp"

// An enveloped XAdES signature of baseline B, as the last child of the root.
namespace vezuz_izev::services {

// RSA, with at least 2048 bits.
Result<Certificate> check_xades_certificate(ByteView der);

struct PreparedXadesSignature {
  XmlCopy document;
  std::string start_tag;
  std::string signed_info;
  std::string object;
  Bytes signed_info_digest;  // what the token signs
};

// The document keeps its bytes, but for a byte order mark and white space in end tags. One that has a
// Signature element already is refused. Takes its time over a large document.
Result<PreparedXadesSignature> prepare_xades_signature(std::string_view xml, const Certificate& certificate,
                                                       UtcTime signing_time);

Result<std::string> finish_xades_signature(PreparedXadesSignature prepared, ByteView signature,
                                           const Certificate& certificate);

}  // namespace vezuz_izev::services
