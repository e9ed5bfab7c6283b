#include "signing/pin_cache.hpp"

#include <algorithm>

namespace vezuz_izev {

void cache_pin_after_signing(SigningService& service, const TokenCertificateEntry& entry, std::uint64_t epoch,
                             SecretText pin) {
  TokenRegistry& registry = service.tokens.token_registry;
  std::shared_lock registry_lock(registry.mutex);
  if (service.tokens.token_epoch != epoch) return;
  const bool still_there = std::ranges::any_of(registry.entries, [&](const TokenCertificateEntry& known) {
    return !known.remote && known.token_id == entry.token_id &&
           known.certificate_fingerprint == entry.certificate_fingerprint;
  });
  if (!still_there) return;

  std::lock_guard cache_lock(service.tokens.pin_cache.mutex);
  pin_cache_insert(service.tokens.pin_cache, entry.token_id, entry.certificate_fingerprint, std::move(pin));
}

std::uint64_t pin_cache_insert(PinCache& cache, const std::string& token_id,
                               std::string certificate_fingerprint, SecretText pin) {
  if (++cache.next_sequence == 0) cache.next_sequence = 1;
  cache.entries.insert_or_assign(
      token_id, CachedPin{std::move(certificate_fingerprint), std::move(pin), cache.next_sequence});
  return cache.next_sequence;
}

void forget_refused_pin(PinCache& cache, const std::string& token_id, const SecretText& pin) {
  std::lock_guard lock(cache.mutex);
  const auto kept = cache.entries.find(token_id);
  if (kept != cache.entries.end() && kept->second.pin.view() == pin.view()) cache.entries.erase(kept);
  for (const auto& forget : cache.other_keepers) forget(token_id, pin);
}

}  // namespace vezuz_izev
