#pragma once

#include "dialect/dialect.hpp"
#include "integrations/efy_com_vn/requests.hpp"

namespace vezuz_izev::efy_com_vn {

// Gives the reply. The signature never has a timestamp, and an IdSession is bound to the first PDF that was
// signed for it.
Task<Result<std::string>> carry_out(PageSession& page, EfyPdfSignRequest request);

}  // namespace vezuz_izev::efy_com_vn
