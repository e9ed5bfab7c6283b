#include "remote/requester/listed_tokens.hpp"

#include <fmt/format.h>

#include "foundation/certificate.hpp"
#include "foundation/encoding.hpp"
#include "remote/link.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t MOST_TOKENS = 256;
constexpr std::size_t LARGEST_CERTIFICATE = 65536;
constexpr UnixSeconds LATEST_END_ALLOWANCE = 30;

std::string time_text(UtcTime time) {
  return format_utc(time, "%Y-%m-%dT%H:%M:%S+00:00");
}

std::string time_text(UnixSeconds time) {
  return time_text(UtcTime(std::chrono::seconds(time)));
}

std::string end_of_validity(const RemoteTokenWire& token, ByteView der) {
  if (token.certificate_not_after) return *token.certificate_not_after;
  const auto certificate = Certificate::parse(der);
  const auto end = certificate ? certificate->not_after() : std::nullopt;
  return end ? time_text(*end) : "";
}

}  // namespace

void ListedTokens::withdraw() {
  channel_->close();
  replace({});
}

Result<> ListedTokens::take_snapshot(const TokenSnapshot& snapshot) {
  const UnixSeconds time = unix_seconds(clock_());
  const UnixSeconds latest = time + static_cast<UnixSeconds>(share_.duration_seconds) + LATEST_END_ALLOWANCE;
  if (snapshot.remaining_signatures > share_.max_signatures || snapshot.expires_at < time ||
      snapshot.expires_at > latest)
    return failure(SESSION_FAILED, "holder gửi quota hoặc thời hạn snapshot không hợp lệ");
  if (snapshot.tokens.size() > MOST_TOKENS)
    return failure(SESSION_FAILED, "holder gửi quá nhiều token trong một snapshot");

  std::vector<RemoteTokenEntry> entries;
  for (const RemoteTokenWire& token : snapshot.tokens) {
    auto entry = entry_for(token, snapshot);
    if (!entry) return pass_on(entry);
    if (*entry) entries.push_back(std::move(**entry));
  }
  replace(std::move(entries));
  return {};
}

Result<std::optional<RemoteTokenEntry>> ListedTokens::entry_for(const RemoteTokenWire& token,
                                                                const TokenSnapshot& snapshot) const {
  if (token.token_id.empty() || token.token_id.size() > LONGEST_TOKEN_ID)
    return failure(SESSION_FAILED, "holder gửi token id không hợp lệ");
  auto der = decode_base64(token.certificate_der_base64);
  if (!der) return failure(SESSION_FAILED, "holder gửi certificate base64 không hợp lệ");
  if (der->empty() || der->size() > LARGEST_CERTIFICATE)
    return failure(SESSION_FAILED, "holder gửi certificate có kích thước không hợp lệ");

  std::string not_after = end_of_validity(token, *der);
  const auto end = parse_rfc3339(not_after);
  if (!end || *end <= state_.service->clock()) return std::nullopt;

  TokenCertificateEntry listed{
      .token_id =
          fmt::format("remote:{}:{}", snapshot.session_id, hex_upper(sha256(as_bytes(token.token_id)))),
      .provider = token.provider,
      .company_name = token.company_name,
      .display_name = token.display_name,
      .tax_code = token.tax_code,
      .certificate_subject = token.certificate_subject,
      .certificate_serial = token.certificate_serial,
      .certificate_fingerprint = hex_upper(sha256(*der)),
      .certificate_not_after = std::move(not_after),
      .certificate_der = std::move(*der),
      .status = token.status,
      .quota_remaining = snapshot.remaining_signatures,
      .active_from = time_text(snapshot.expires_at - static_cast<UnixSeconds>(share_.duration_seconds)),
      .active_until = time_text(snapshot.expires_at),
      .authentication_label = share_.approval_key.authentication_label,
      .remote = true};
  return RemoteTokenEntry{std::move(listed), token.token_id, share_.origins, channel_, clock_};
}

void ListedTokens::set_remote_session_quota(std::uint32_t remaining_signatures) {
  change([&](TokenCertificateEntry& token) { token.quota_remaining = remaining_signatures; });
}

void ListedTokens::mark_reconnecting() {
  change([](TokenCertificateEntry& token) { token.status = "reconnecting"; });
}

void ListedTokens::replace(std::vector<RemoteTokenEntry> entries) {
  RemoteTokenRegistry& registry = *state_.service->remote_tokens;
  {
    std::unique_lock lock(registry.mutex);
    std::erase_if(registry.entries, [&](const auto& entry) { return entry.second.session == channel_; });
    for (RemoteTokenEntry& entry : entries) {
      RemoteTokenEntry& place = registry.entries[entry.token.token_id];
      place = std::move(entry);
    }
  }
  state_.board.wake_share_window();
}

void ListedTokens::change(const std::function<void(TokenCertificateEntry&)>& change_one) {
  RemoteTokenRegistry& registry = *state_.service->remote_tokens;
  {
    std::unique_lock lock(registry.mutex);
    for (auto& [id, entry] : registry.entries)
      if (entry.session == channel_) change_one(entry.token);
  }
  state_.board.wake_share_window();
}

}  // namespace vezuz_izev::remote
