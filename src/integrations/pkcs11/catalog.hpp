#pragma once

#include "signing/service.hpp"

namespace vezuz_izev::pkcs11 {

// Those of the tokens that programs may use, in their order. One that the module would refuse fails all.
Result<std::vector<TokenCertificateEntry>> build_token_catalog(SigningService& service,
                                                               std::vector<TokenCertificateEntry> tokens);

// Reads the tokens anew; nothing when this one is no longer ready with the same certificate.
Task<Result<std::optional<TokenCertificateEntry>>> find_token_again(SigningService& service,
                                                                    const TokenCertificateEntry& token);

}  // namespace vezuz_izev::pkcs11
