#pragma once

#include "dialect/dialect.hpp"
#include "integrations/dvc/dvc.hpp"

// Every failure that a page hears of is shown to the person first.
namespace vezuz_izev::dvc {

Task<Reply> dispatch_tax_portal_request(UploadLimits limits, PageSession& page, std::string text);

Reply refuse_binary_frame(PageSession& page, std::string_view frame);
Reply refuse_as_busy(PageSession& page, std::string_view frame);

}  // namespace vezuz_izev::dvc
