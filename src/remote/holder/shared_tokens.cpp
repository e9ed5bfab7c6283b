#include "remote/holder/shared_tokens.hpp"

#include <algorithm>

#include "foundation/encoding.hpp"
#include "signing/pin_cache.hpp"
#include "signing/token_choice.hpp"

namespace vezuz_izev::remote {
namespace {

// A token of another paired machine is never shared on.
bool is_local_and_ready(const TokenCertificateEntry& token) {
  return !token.remote && token.status == "ready";
}

// The caller holds the cache's mutex. A PIN for another certificate counts as none.
const CachedPin* pin_of(const PinCache& cache, const TokenCertificateEntry& token) {
  const auto kept = cache.entries.find(token.token_id);
  const bool fits =
      kept != cache.entries.end() && kept->second.certificate_fingerprint == token.certificate_fingerprint;
  return fits ? &kept->second : nullptr;
}

bool is_still_there(const TokenRegistry& registry, const TokenCertificateEntry& token) {
  return std::ranges::any_of(registry.entries, [&](const TokenCertificateEntry& known) {
    return is_local_and_ready(known) && known.token_id == token.token_id &&
           known.certificate_fingerprint == token.certificate_fingerprint;
  });
}

std::unexpected<ServiceError> state_changed(std::string message) {
  return failure("remote_pin_state_changed", std::move(message));
}

}  // namespace

Task<Result<PreparedShare>> offer_local_tokens(SigningService& service) {
  auto tokens = co_await refresh_token_list(service);
  if (!tokens) co_return pass_on(tokens);

  PreparedShare share;
  auto& offered = share.offered_tokens;
  for (TokenCertificateEntry& token : *tokens)
    if (is_local_and_ready(token) && (offered.empty() || offered.back().entry.token_id != token.token_id))
      offered.push_back({std::move(token)});
  share.registry_generation = current_generation(service.tokens.token_registry);
  co_return share;
}

bool pin_prepared_for_token(PinCache& cache, const TokenCertificateEntry& token) {
  std::lock_guard lock(cache.mutex);
  return pin_of(cache, token) != nullptr;
}

Result<> commit_share_pins(TokenInventory& inventory, PreparedShare prepared) {
  std::shared_lock registry_lock(inventory.token_registry.mutex);
  if (inventory.token_registry.generation != prepared.registry_generation)
    return state_changed("USB Token đã thay đổi trong lúc xác nhận chia sẻ");

  PinCache& cache = inventory.pin_cache;
  std::lock_guard cache_lock(cache.mutex);
  for (const auto& [token, pin] : prepared.offered_tokens) {
    if (!is_still_there(inventory.token_registry, token))
      return state_changed("danh sách USB Token đã thay đổi trong lúc xác nhận chia sẻ");
    if (!pin && !pin_of(cache, token))
      return state_changed("PIN trong RAM đã thay đổi hoặc bị xóa trong lúc xác nhận chia sẻ");
  }
  for (auto& [token, pin] : prepared.offered_tokens)
    if (pin && !pin_of(cache, token))
      pin_cache_insert(cache, token.token_id, token.certificate_fingerprint, std::move(*pin));
  return {};
}

std::vector<TokenCertificateEntry> collect_shareable_tokens(SigningService& service) {
  auto tokens = list_local_and_remote_tokens(service);
  std::erase_if(tokens, [&](const TokenCertificateEntry& token) {
    return !is_local_and_ready(token) || !pin_prepared_for_token(service.tokens.pin_cache, token);
  });
  return tokens;
}

RemoteTokenWire token_entry_to_wire(const TokenCertificateEntry& token) {
  return {.token_id = token.token_id,
          .provider = token.provider,
          .company_name = token.company_name,
          .display_name = token.display_name,
          .tax_code = token.tax_code,
          .certificate_subject = token.certificate_subject,
          .certificate_serial = token.certificate_serial,
          .certificate_fingerprint = token.certificate_fingerprint,
          .certificate_not_after = token.certificate_not_after,
          .certificate_der_base64 = base64(token.certificate_der),
          .status = token.status};
}

Task<Result<TokenCertificateEntry>> find_local_ready_token(SigningService& service, std::string token_id) {
  auto tokens = co_await refresh_token_list(service);
  if (!tokens) co_return pass_on(tokens);
  for (TokenCertificateEntry& token : *tokens)
    if (is_local_and_ready(token) && token.token_id == token_id) co_return std::move(token);
  co_return failure("token_not_found", "USB token cục bộ không còn tồn tại hoặc đã bị rút");
}

std::optional<CachedPin> lookup_cached_pin(PinCache& cache, const TokenCertificateEntry& token) {
  std::lock_guard lock(cache.mutex);
  const CachedPin* kept = pin_of(cache, token);
  if (!kept) return std::nullopt;
  return CachedPin{kept->certificate_fingerprint, kept->pin.copy(), kept->sequence};
}

void forget_cached_pin(PinCache& cache, const std::string& token_id, std::uint64_t sequence) {
  std::lock_guard lock(cache.mutex);
  const auto kept = cache.entries.find(token_id);
  if (kept != cache.entries.end() && kept->second.sequence == sequence) cache.entries.erase(kept);
}

}  // namespace vezuz_izev::remote
