#pragma once

#include <optional>
#include <string_view>

#include "foundation/result.hpp"

// The portal, the document and the certificate each name a taxpayer, and should name the same.
namespace vezuz_izev::dvc {

inline constexpr char OTHER_TAX_CODE[] = "TIN_VALID differs from XML MST";

bool is_document_tax_code(std::string_view text);  // 10 to 13 digits

// A document may name several taxpayers, such as an agent and a client: `expected` when it is among them,
// else the first.
std::optional<std::string> find_document_tax_code(std::string_view xml, std::string_view expected);

// Byte for byte: a certificate's 0100109106-001 is not a document's 0100109106001.
Result<> check_tax_code_match(std::string_view certificate_subject, std::string_view document_tax_code);

}  // namespace vezuz_izev::dvc
