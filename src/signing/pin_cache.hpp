#pragma once

#include "signing/service.hpp"

// PINs that have just signed, kept in memory for signatures that paired machines ask for. A local signature
// never uses them: it asks anew.
namespace vezuz_izev {

// Keeps the PIN unless the tokens changed since `epoch`, the value of `token_epoch` when the token was
// chosen.
void cache_pin_after_signing(SigningService& service, const TokenCertificateEntry& entry, std::uint64_t epoch,
                             SecretText pin);

// Replaces what was kept for the token and returns the new sequence number. The caller holds the cache's
// mutex.
std::uint64_t pin_cache_insert(PinCache& cache, const std::string& token_id,
                               std::string certificate_fingerprint, SecretText pin);

// The token has refused a PIN that was kept: it was changed elsewhere. Whoever presented it again would only
// spend another try, so it leaves the memory wherever it stands.
void forget_refused_pin(PinCache& cache, const std::string& token_id, const SecretText& pin);

}  // namespace vezuz_izev
