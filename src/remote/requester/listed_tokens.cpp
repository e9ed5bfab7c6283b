#include "remote/requester/listed_tokens.hpp"

#include <fmt/format.h>

#include "drivers/adapter_rules.hpp"
#include "foundation/certificate.hpp"
#include "foundation/encoding.hpp"
#include "remote/link.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t MOST_TOKENS = 256;
constexpr std::size_t LARGEST_CERTIFICATE = 65536;
constexpr UnixSeconds LATEST_END_ALLOWANCE = 30;

std::string time_text(UnixSeconds time) {
  return format_utc(UtcTime(std::chrono::seconds(time)), "%Y-%m-%dT%H:%M:%S+00:00");
}

Result<std::optional<RemoteTokenEntry>> entry_for(const RemoteTokenWire& token, const TokenSnapshot& snapshot,
                                                  const ShareRequestV1& share, UtcTime now) {
  if (token.token_id.empty() || token.token_id.size() > LONGEST_TOKEN_ID)
    return failure(SESSION_FAILED, "holder gửi token id không hợp lệ");
  auto der = decode_base64(token.certificate_der_base64);
  if (!der) return failure(SESSION_FAILED, "holder gửi certificate base64 không hợp lệ");
  if (der->empty() || der->size() > LARGEST_CERTIFICATE)
    return failure(SESSION_FAILED, "holder gửi certificate có kích thước không hợp lệ");

  // The person must see whose token it is, whatever the holder calls it.
  const auto certificate = Certificate::parse(*der);
  if (!certificate) return std::nullopt;
  auto listed = driver_certificate_entry(driver_certificate("remote", *certificate), now);
  if (!listed) return std::nullopt;

  listed->token_id =
      fmt::format("remote:{}:{}", snapshot.session_id, hex_upper(sha256(as_bytes(token.token_id))));
  listed->status = token.status;
  listed->quota_remaining = snapshot.remaining_signatures;
  listed->active_from = time_text(snapshot.expires_at - static_cast<UnixSeconds>(share.duration_seconds));
  listed->active_until = time_text(snapshot.expires_at);
  listed->authentication_label = share.approval_key.authentication_label;
  listed->remote = true;
  return RemoteTokenEntry{std::move(*listed), token.token_id, share.origins};
}

}  // namespace

void ListedTokens::withdraw() {
  channel_->close();
  replace({});
}

Task<Result<>> ListedTokens::take_snapshot(TokenSnapshot snapshot) {
  const UnixSeconds time = unix_seconds(clock_());
  const UnixSeconds latest = time + static_cast<UnixSeconds>(share_.duration_seconds) + LATEST_END_ALLOWANCE;
  if (snapshot.remaining_signatures > share_.max_signatures || snapshot.expires_at < time ||
      snapshot.expires_at > latest)
    co_return failure(SESSION_FAILED, "holder gửi quota hoặc thời hạn snapshot không hợp lệ");
  if (snapshot.tokens.size() > MOST_TOKENS)
    co_return failure(SESSION_FAILED, "holder gửi quá nhiều token trong một snapshot");

  // Reading hundreds of large certificates takes a second.
  auto read = [snapshot = std::move(snapshot), share = share_,
               now = state_.service->clock()]() -> Result<std::vector<RemoteTokenEntry>> {
    std::vector<RemoteTokenEntry> entries;
    for (const RemoteTokenWire& token : snapshot.tokens) {
      auto entry = entry_for(token, snapshot, share, now);
      if (!entry) return pass_on(entry);
      if (*entry) entries.push_back(std::move(**entry));
    }
    return entries;
  };
  auto entries = co_await run_blocking(std::move(read));
  if (!entries) co_return pass_on(entries);
  for (RemoteTokenEntry& entry : *entries) {
    entry.session = channel_;
    entry.clock = clock_;
  }
  replace(std::move(*entries));
  co_return Result<>{};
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
