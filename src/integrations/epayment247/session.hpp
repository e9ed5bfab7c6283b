#pragma once

#include "dialect/dialect.hpp"
#include "integrations/epayment247/legacy_keys.hpp"

namespace vezuz_izev::epayment247 {

// The function's reply, "*" and the page's callback; silence for what is no request.
Task<Reply> answer(std::shared_ptr<EpaymentLegacyKeyStore> keys, PageSession& page, std::string text);

}  // namespace vezuz_izev::epayment247
