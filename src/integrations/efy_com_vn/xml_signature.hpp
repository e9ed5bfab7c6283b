#pragma once

#include "dialect/dialect.hpp"
#include "integrations/efy_com_vn/requests.hpp"

namespace vezuz_izev::efy_com_vn {

// Gives the reply. The signature covers the whole document, and becomes the last child of the element that
// the request names. A faulty document is refused before anybody is asked.
Task<Result<std::string>> carry_out(PageSession& page, EfyXmlSignRequest request);

}  // namespace vezuz_izev::efy_com_vn
