#pragma once

#include "foundation/result.hpp"
#include "xml-signing/xml_signing.hpp"

// Forms and declarations on their way to a signature. They keep their bytes, but that empty tags are opened,
// and that a byte order mark and the declaration's `standalone` are left out.
namespace vezuz_izev::dvc {

// "/HSoThueDTu/HSoKhaiThue" as its names, which are compared with prefix and all.
using ElementPath = std::vector<std::string>;

// The messages name GDT_SIGN_PATH, whichever member the text came from.
Result<ElementPath> parse_gdt_sign_path(std::string_view text);

struct NormalizedXml {
  XmlCopy copy;           // its reference is the one element at the data path
  std::string data_name;  // of that element
};

// The signature will be the root's last child; those that are there stay.
Result<NormalizedXml> normalize_tax_portal_xml(std::string_view xml, const ElementPath& data_path);

// The signature will be the last child of the one element at `sign_path`; older ones in there are left out.
Result<NormalizedXml> normalize_declaration(std::string_view xml, const ElementPath& data_path,
                                            const ElementPath& sign_path);

std::unexpected<ServiceError> xml_failure(const XmlFault& fault);

}  // namespace vezuz_izev::dvc
