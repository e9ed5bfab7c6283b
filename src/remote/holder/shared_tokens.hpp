#pragma once

#include "remote/wire/messages.hpp"
#include "signing/service.hpp"

// Which of this machine's tokens a share covers: every one whose PIN is in memory, however it got there.
namespace vezuz_izev::remote {

struct OfferedToken {
  TokenCertificateEntry entry;
  std::optional<SecretText> pin;  // typed for this share; none when it was in memory already
};

// What the person agreed to. Its PINs serve nobody until the requester has proven itself.
struct PreparedShare {
  std::vector<OfferedToken> offered_tokens;
  std::uint64_t registry_generation = 0;
};

// Reads the tokens, and offers those that are plugged in here and ready.
Task<Result<PreparedShare>> offer_local_tokens(SigningService& service);

bool pin_prepared_for_token(PinCache& cache, const TokenCertificateEntry& token);

// Keeps all the PINs, or none when the tokens are no longer as the person saw them.
Result<> commit_share_pins(TokenInventory& inventory, PreparedShare prepared);

std::vector<TokenCertificateEntry> collect_shareable_tokens(SigningService& service);
RemoteTokenWire token_entry_to_wire(const TokenCertificateEntry& token);

Task<Result<TokenCertificateEntry>> find_local_ready_token(SigningService& service, std::string token_id);

std::optional<CachedPin> lookup_cached_pin(PinCache& cache, const TokenCertificateEntry& token);  // a copy

// A PIN that was kept after the one with this sequence number stays.
void forget_cached_pin(PinCache& cache, const std::string& token_id, std::uint64_t sequence);

}  // namespace vezuz_izev::remote
