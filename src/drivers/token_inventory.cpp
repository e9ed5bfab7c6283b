#include "drivers/token_inventory.hpp"

#include <algorithm>
#include <utility>

#include "foundation/text.hpp"
#include "telemetry/telemetry.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t LONGEST_SLUG = 64;

bool is_usable(const TokenCertificateEntry& entry) {
  return entry.status == "ready" && !entry.remote;
}

bool holds_certificate(const std::vector<TokenCertificateEntry>& list, std::string_view token_id,
                       std::string_view fingerprint) {
  return std::ranges::any_of(list, [&](const TokenCertificateEntry& entry) {
    return is_usable(entry) && entry.token_id == token_id && entry.certificate_fingerprint == fingerprint;
  });
}

void forget_pins_of_absent_tokens(PinCache& cache, const std::vector<TokenCertificateEntry>& list) {
  std::lock_guard lock(cache.mutex);
  std::erase_if(cache.entries, [&](const auto& cached) {
    return !holds_certificate(list, cached.first, cached.second.certificate_fingerprint);
  });
}

TelemetryEvent inventory_event(std::string event, const std::string& token_type, std::size_t token_count) {
  return {.event = std::move(event),
          .operation = "inventory",
          .token_type = sanitize_telemetry_value(token_type, "unknown"),
          .token_count = token_count};
}

// What came and went since telemetry last heard of the tokens. An invalidation in between is no departure.
std::vector<TelemetryEvent> take_arrivals_and_departures(TokenInventory& inventory,
                                                         const std::vector<TokenCertificateEntry>& list) {
  std::map<std::string, std::string> present;
  for (const TokenCertificateEntry& entry : list) present.emplace(entry.token_id, token_type_label(entry));

  std::lock_guard lock(inventory.reported_mutex);
  std::vector<TelemetryEvent> events;
  for (const auto& [token_id, type] : present)
    if (!inventory.reported.contains(token_id))
      events.push_back(inventory_event("token_connected", type, present.size()));
  for (const auto& [token_id, type] : inventory.reported)
    if (!present.contains(token_id))
      events.push_back(inventory_event("token_disconnected", type, present.size()));
  inventory.reported = std::move(present);
  return events;
}

bool same_certificates(const std::vector<TokenCertificateEntry>& left,
                       const std::vector<TokenCertificateEntry>& right) {
  return std::ranges::is_permutation(left, right, [](const auto& one, const auto& other) {
    return one.token_id == other.token_id && one.certificate_fingerprint == other.certificate_fingerprint;
  });
}

}  // namespace

std::uint64_t invalidate_token_registry(TokenInventory& inventory, std::vector<TokenCertificateEntry> known) {
  TokenRegistry& registry = inventory.token_registry;
  std::lock_guard lock(registry.mutex);
  forget_pins_of_absent_tokens(inventory.pin_cache, known);
  registry.entries = std::move(known);
  registry.stored_at.reset();
  ++inventory.token_epoch;
  return ++registry.generation;
}

bool diff_token_inventory(TokenInventory& inventory, std::uint64_t generation,
                          std::vector<TokenCertificateEntry> list) {
  std::vector<TelemetryEvent> events;
  {
    TokenRegistry& registry = inventory.token_registry;
    std::lock_guard lock(registry.mutex);
    if (registry.generation != generation) return false;

    events = take_arrivals_and_departures(inventory, list);
    if (!same_certificates(registry.entries, list)) ++inventory.token_epoch;
    forget_pins_of_absent_tokens(inventory.pin_cache, list);
    registry.entries = std::move(list);
    registry.stored_at = std::chrono::steady_clock::now();
  }
  for (const TelemetryEvent& event : events) send_telemetry_event(event);
  return true;
}

std::uint64_t current_generation(const TokenRegistry& registry) {
  std::shared_lock lock(registry.mutex);
  return registry.generation;
}

std::vector<TokenCertificateEntry> snapshot_local_tokens(const TokenRegistry& registry) {
  std::shared_lock lock(registry.mutex);
  return registry.entries;
}

bool certificate_has_ended(const TokenCertificateEntry& entry, UtcTime now) {
  const auto end = parse_rfc3339(entry.certificate_not_after.value_or(""));
  return end && *end <= now;
}

bool a_certificate_has_ended(const std::vector<TokenCertificateEntry>& list, UtcTime now) {
  return std::ranges::any_of(list, [now](const auto& entry) { return certificate_has_ended(entry, now); });
}

std::optional<std::string> slugify(std::string_view text) {
  std::string slug;
  for (const char character : ascii_lower(text)) {
    const bool kept = is_ascii_digit(character) || (character >= 'a' && character <= 'z');
    if (kept)
      slug.push_back(character);
    else if (!slug.ends_with('-'))
      slug.push_back('-');
  }
  if (slug.size() > LONGEST_SLUG) slug.resize(LONGEST_SLUG);
  if (slug.ends_with('-')) slug.pop_back();
  return slug.empty() ? std::nullopt : std::optional(slug);
}

std::string bridge_token_type(std::string_view token_id) {
  const std::size_t colon = token_id.find(':');
  const auto slug = colon == token_id.npos ? std::nullopt : slugify(token_id.substr(0, colon));
  return slug.value_or("unknown");
}

std::string token_type_label(const TokenCertificateEntry& entry) {
  return (entry.remote ? "remote-" : "") +
         slugify(entry.provider).value_or(bridge_token_type(entry.token_id));
}

}  // namespace vezuz_izev
