#pragma once

#include "integrations/dvc/dvc.hpp"
#include "integrations/dvc/requests.hpp"

namespace vezuz_izev::dvc {

// The number of the form, such as "01/GTGT", from a document that is whole.
Result<std::string> read_declaration_code(std::string_view xml);

// Sends the file as it lies on the disk, signed or not, one chunk after the other, and gives the reply's
// text. No chunk is sent twice.
Task<Result<std::string>> upload_signed_declaration(UploadDeclaration command, UploadLimits limits);

}  // namespace vezuz_izev::dvc
