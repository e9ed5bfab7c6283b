#pragma once

#include "dialect/dialect.hpp"
#include "integrations/epayment247/legacy_keys.hpp"
#include "integrations/epayment247/requests.hpp"

namespace vezuz_izev::epayment247 {

// The list of results for a request that signs: one certificate for all items, then one PIN dialog for each.
// Without a certificate every item gets the reason. An item that fails or is refused does not end the list; a
// page that leaves does.
Task<std::string> sign_items(PageSession& page, std::shared_ptr<EpaymentLegacyKeyStore> keys,
                             EpaymentRequest request);

}  // namespace vezuz_izev::epayment247
