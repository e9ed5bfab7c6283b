#pragma once

#include "integrations/minvoice/client/api_session.hpp"
#include "signing/request_steps.hpp"

namespace vezuz_izev::minvoice {

// A session that carries the service's cookies and its anti-forgery token. A login that got no answer is
// tried once more; one that was refused is not, since that would count against the account.
Task<Result<MinvoiceApiSession>> minvoice_api_login(const BrowserInfo& browser, const StageReport& trace);

}  // namespace vezuz_izev::minvoice
