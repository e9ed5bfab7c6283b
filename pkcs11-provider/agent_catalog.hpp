#pragma once

#include "bridge-protocol/records.hpp"
#include "pkcs11-provider/backend.hpp"

namespace vezuz_izev::pkcs11_provider {

// The agent's tokens in its order; none of them when one does not hold together.
BackendResult<std::vector<BackendToken>> catalog_to_token_records(
    const bridge_protocol::CatalogResponse& catalog);

}  // namespace vezuz_izev::pkcs11_provider
