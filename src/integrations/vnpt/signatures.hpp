#pragma once

#include "dialect/dialect.hpp"
#include "integrations/vnpt/requests.hpp"

// One certificate for a command, and one PIN dialog for each thing that it signs.
namespace vezuz_izev::vnpt {

// What cannot be decoded is refused before any dialog.
Task<Result<std::string>> carry_out(PageSession& page, HashSignature command);
Task<Result<std::string>> carry_out(PageSession& page, PdfSignature command);

// An array with one reply for each item, as JSON in a string. An item that fails or is refused does not end
// the list; a page that leaves does.
Task<Result<std::string>> carry_out(PageSession& page, ListSignature command);

}  // namespace vezuz_izev::vnpt
