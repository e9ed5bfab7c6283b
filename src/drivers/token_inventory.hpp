#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "drivers/records.hpp"
#include "foundation/time.hpp"

// The live list of local tokens, with what must be forgotten when it changes.
namespace vezuz_izev {

struct CachedPin {
  std::string certificate_fingerprint;
  SecretText pin;
  std::uint64_t sequence = 0;  // never 0 once stored
};

struct TokenRegistry {
  mutable std::shared_mutex mutex;
  std::vector<TokenCertificateEntry> entries;
  std::uint64_t generation = 0;  // rises with every invalidation, not when a new list is stored
  std::optional<std::chrono::steady_clock::time_point> stored_at;  // else a token may be missing
};

struct PinCache {
  std::mutex mutex;
  std::unordered_map<std::string, CachedPin> entries;  // by token identifier
  std::uint64_t next_sequence = 0;

  // Who else keeps PINs, and forgets one that the token has refused. Called under the mutex.
  std::vector<std::function<void(const std::string& token_id, const SecretText& pin)>> other_keepers;
};

// Lock order: a holder of the registry's lock may take the PIN cache's, never the other way round.
struct TokenInventory {
  TokenRegistry token_registry;
  PinCache pin_cache;
  std::atomic<std::uint64_t> token_epoch{0};  // rises whenever tokens or certificates came or went

  std::mutex reported_mutex;
  std::map<std::string, std::string> reported;  // token identifier to type, as telemetry last heard it
};

// Tokens came or went: leaves in the list, and of the PINs, only what belongs to those that are known to have
// stayed. Returns the new generation.
std::uint64_t invalidate_token_registry(TokenInventory& inventory,
                                        std::vector<TokenCertificateEntry> known = {});

// Stores a list that was read while the registry stood at `generation`. False, with nothing stored, when the
// registry was invalidated meanwhile.
bool diff_token_inventory(TokenInventory& inventory, std::uint64_t generation,
                          std::vector<TokenCertificateEntry> list);

std::uint64_t current_generation(const TokenRegistry& registry);
std::vector<TokenCertificateEntry> snapshot_local_tokens(const TokenRegistry& registry);

// A list tells what was valid when it was read. An end that cannot be read sets no limit.
bool certificate_has_ended(const TokenCertificateEntry& entry, UtcTime now);
bool a_certificate_has_ended(const std::vector<TokenCertificateEntry>& list, UtcTime now);

// Lower-case ASCII letters and digits, every other run of characters as one "-"; at most 64 bytes. Nothing
// when nothing is left.
std::optional<std::string> slugify(std::string_view text);

// For telemetry, where only the identifier is at hand: its namespace as a slug, else "unknown".
std::string bridge_token_type(std::string_view token_id);

// The provider, else the identifier's namespace, as a slug for telemetry; "remote-" before that of a shared
// token.
std::string token_type_label(const TokenCertificateEntry& entry);

}  // namespace vezuz_izev
