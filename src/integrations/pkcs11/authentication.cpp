#include "integrations/pkcs11/authentication.hpp"

#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

using namespace bridge_protocol;

constexpr std::uint64_t CLOCK_TOLERANCE_SECONDS = 30;
constexpr std::uint64_t NONCE_MEMORY_SECONDS = 2 * CLOCK_TOLERANCE_SECONDS;
constexpr std::size_t MAX_NONCES = 1024;

}  // namespace

bool NonceCache::remember_nonce(const std::string& nonce, std::uint64_t now) {
  std::lock_guard lock(mutex_);
  std::erase_if(accepted_at_, [now](const auto& entry) { return now > entry.second + NONCE_MEMORY_SECONDS; });
  return accepted_at_.size() < MAX_NONCES && accepted_at_.emplace(nonce, now).second;
}

std::optional<std::string> verify_bridge_request(const AgentKey& key, NonceCache& nonces,
                                                 const HttpHeaders& headers, const ProvenParts& parts,
                                                 UtcTime time) {
  const auto timestamp = parse_decimal<std::uint64_t>(headers.first(TIMESTAMP_HEADER).value_or(""));
  std::string nonce(headers.first(NONCE_HEADER).value_or(""));
  if (!timestamp || !is_identifier(nonce)) return std::nullopt;

  const std::uint64_t now = timestamp_of(time);
  if (std::max(now, *timestamp) - std::min(now, *timestamp) > CLOCK_TOLERANCE_SECONDS) return std::nullopt;

  const std::string_view authorization = headers.first("authorization").value_or("");
  if (!authorization.starts_with(AUTHORIZATION_SCHEME)) return std::nullopt;
  const std::string mac =
      request_mac(key.view(), parts.method, parts.path, *timestamp, nonce, as_bytes(parts.body));
  if (!mac_matches(mac, authorization.substr(AUTHORIZATION_SCHEME.size()))) return std::nullopt;

  if (!nonces.remember_nonce(nonce, now)) return std::nullopt;
  return nonce;
}

}  // namespace vezuz_izev::pkcs11
