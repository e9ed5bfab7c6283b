#pragma once

#include "foundation/result.hpp"
#include "integrations/epayment247/requests.hpp"
#include "xml-signing/xml_signing.hpp"

// An enveloped signature as the root's last child, in two steps because the key lives elsewhere. Both block.
namespace vezuz_izev::epayment247 {

struct PreparedXml {
  XmlCopy document;
  std::string signed_info;
  SignerKey key;
  DigestKind kind;
  Bytes digest;  // what the key is to sign
};

// `uri` is empty for the whole document, else "#" and an element's Id. The function decides about the
// algorithm and about what KeyInfo says.
Result<PreparedXml> prepare_epayment247_xml(std::string_view xml, std::string_view uri, Function function,
                                            const Certificate& certificate);

std::string finish_epayment247_xml(PreparedXml prepared, ByteView signature);

}  // namespace vezuz_izev::epayment247
