#pragma once

#include "foundation/result.hpp"
#include "xml-signing/xml_signing.hpp"

// The portal's form of a signature: over one element and the signing time, as the last child of a container
// directly under the root.
namespace vezuz_izev::ct_hub {

// Local names: prefixes in the document do not count.
struct SignXmlTarget {
  std::string node;  // the element to sign; there must be exactly one
  std::string root;
  std::string container;  // made when the root has none
};

struct PreparedXmlDocument {
  XmlCopy copy;
  std::string node_id;  // in place of any Id that the element had
};

struct PreparedSignXml {
  XmlCopy copy;
  std::string start_tag;
  std::string signed_info;
  std::string object;
  std::string signing_time;
  Bytes signed_info_digest;  // what the token signs
};

// All three take their time over a large document.
Result<PreparedXmlDocument> prepare_signature_container(std::string_view xml, const SignXmlTarget& target);
Result<PreparedSignXml> build_signature_plan(PreparedXmlDocument document, UtcTime signing_time);
std::string write_xmldsig_signature(PreparedSignXml plan, std::string_view signature_base64,
                                    const Certificate& certificate);

}  // namespace vezuz_izev::ct_hub
