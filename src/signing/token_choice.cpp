#include "signing/token_choice.hpp"

#include <fmt/ranges.h>
#include <unicode/normalizer2.h>

#include <algorithm>

#include "foundation/certificate.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

// Any page gets a list before anybody is asked. One that asks for ever must leave the cards to others.
constexpr auto BETWEEN_READINGS_FOR_STRANGERS = std::chrono::seconds(10);

std::vector<TokenCertificateEntry> with_shared_tokens(std::vector<TokenCertificateEntry> tokens,
                                                      SigningService& service) {
  if (service.remote_tokens) {
    auto shared = snapshot_remote_tokens(*service.remote_tokens);
    std::ranges::move(shared, std::back_inserter(tokens));
  }
  std::erase_if(tokens, [now = service.clock()](const TokenCertificateEntry& entry) {
    return certificate_has_ended(entry, now);
  });
  std::ranges::stable_sort(tokens, {}, [](const TokenCertificateEntry& entry) {
    return std::tuple(entry.remote, lower_case(entry.display_name), std::string_view(entry.token_id));
  });
  return tokens;
}

std::string describe_validity(const std::optional<std::string>& not_after, UtcTime now) {
  const auto end = not_after ? parse_rfc3339(*not_after) : std::nullopt;
  if (!end) return "không đọc được hạn";
  const std::string date = format_utc(*end, "%Y-%m-%d");
  if (now >= *end) return fmt::format("đã hết hạn {}", date);
  return fmt::format("{} (còn {} ngày)", date,
                     std::chrono::duration_cast<std::chrono::days>(*end - now).count());
}

// The same for names that differ only in blanks, capitals or the encoding of accents.
std::string look_of(std::string_view name) {
  constexpr std::size_t LONGEST_NAME = 500;  // ICU puts accents into order in quadratic time
  UErrorCode status = U_ZERO_ERROR;
  std::string look;
  icu::StringByteSink<std::string> sink(&look);
  icu::Normalizer2::getNFKCCasefoldInstance(status)->normalizeUTF8(0, shorten(name, LONGEST_NAME), sink,
                                                                   nullptr, status);
  return fmt::to_string(fmt::join(split_words(look), " "));
}

std::string holder_text(const TokenCertificateEntry& entry) {
  const auto certificate = Certificate::parse(entry.certificate_der);
  const auto company =
      certificate ? first_text(certificate->subject_name(), ORGANISATION_TYPE) : std::nullopt;

  std::string holder = entry.company_name;
  if (company && look_of(*company) != look_of(holder)) holder += " · " + *company;
  if (entry.tax_code) holder += " · MST " + *entry.tax_code;
  return holder;
}

}  // namespace

std::vector<TokenCertificateEntry> list_local_and_remote_tokens(SigningService& service) {
  return with_shared_tokens(snapshot_local_tokens(service.tokens.token_registry), service);
}

Task<Result<std::vector<TokenCertificateEntry>>> list_available_tokens(SigningService& service,
                                                                       Wanted is_wanted) {
  const TokenRegistry& registry = service.tokens.token_registry;
  std::shared_lock lock(registry.mutex);
  const auto known = registry.entries;
  const auto stored_at = registry.stored_at;
  lock.unlock();
  if (stored_at && !a_certificate_has_ended(known, service.clock())) {
    auto listed = with_shared_tokens(known, service);
    const bool is_found = !known.empty() && std::ranges::any_of(listed, is_wanted);
    const bool is_stranger = !is_trusted(co_await asio::this_coro::executor);
    const bool is_recent = std::chrono::steady_clock::now() - *stored_at < BETWEEN_READINGS_FOR_STRANGERS;
    if (is_found || (is_stranger && is_recent)) co_return listed;
  }
  co_return co_await refresh_token_list(service);
}

Task<Result<std::vector<TokenCertificateEntry>>> refresh_token_list(SigningService& service) {
  // A token that comes or goes while the certificates are read makes the reading worthless.
  for (int attempt = 0; attempt < 2; ++attempt) {
    const std::uint64_t generation = current_generation(service.tokens.token_registry);
    auto tokens = co_await service.backend->list_tokens();
    if (!tokens) {
      // A machine that borrows a token often has no smart-card service at all.
      auto shared = with_shared_tokens({}, service);
      if (shared.empty()) co_return pass_on(tokens);
      co_return shared;
    }
    if (diff_token_inventory(service.tokens, generation, *tokens))
      co_return with_shared_tokens(std::move(*tokens), service);
  }
  co_return failure("token_state_changed", "USB token state changed while its certificates were being read");
}

bool shared_token_is_granted(SigningService& service, std::string_view origin, std::uint32_t signature_count,
                             std::string_view token_id) {
  return service.remote_tokens &&
         remote_token_is_granted(*service.remote_tokens, origin, signature_count, std::string(token_id));
}

bool token_is_eligible(SigningService& service, std::string_view origin, std::uint32_t signature_count,
                       const TokenCertificateEntry& entry) {
  if (entry.status != "ready") return false;
  if (entry.quota_remaining && *entry.quota_remaining < signature_count) return false;
  return !entry.remote || shared_token_is_granted(service, origin, signature_count, entry.token_id);
}

std::string token_label(SigningService& service, const TokenCertificateEntry& entry) {
  const std::string holder = holder_text(entry), look = look_of(holder);
  const std::string label = fmt::format("{} · {}", entry.provider, holder);
  const auto is_another_of_theirs = [&](const TokenCertificateEntry& other) {
    return other.certificate_fingerprint != entry.certificate_fingerprint &&
           look_of(holder_text(other)) == look;
  };
  if (std::ranges::none_of(list_local_and_remote_tokens(service), is_another_of_theirs)) return label;
  const std::string last_day = entry.certificate_not_after.value_or("").substr(0, 10);
  return fmt::format("{} · S/N {} · Hạn: {}", label, entry.certificate_serial, last_day);
}

std::string describe_token_entry(const TokenCertificateEntry& entry, UtcTime now) {
  const std::string quota =
      entry.quota_remaining ? fmt::format("còn {} lượt", *entry.quota_remaining) : "không giới hạn";
  return fmt::format("[{}] Công ty: {} · CA: {} · S/N {} · Hạn: {} · {}", entry.remote ? "remote" : "local",
                     holder_text(entry), entry.provider, entry.certificate_serial,
                     describe_validity(entry.certificate_not_after, now), quota);
}

std::vector<ConfirmationChoice> token_choice_items(const std::vector<TokenCertificateEntry>& entries,
                                                   UtcTime now) {
  std::vector<ConfirmationChoice> items;
  std::ranges::transform(entries, std::back_inserter(items), [&](const TokenCertificateEntry& entry) {
    return ConfirmationChoice{entry.token_id, describe_token_entry(entry, now)};
  });
  return items;
}

std::optional<TokenCertificateEntry> find_certificate_entry(std::vector<TokenCertificateEntry> entries,
                                                            std::string_view token_id) {
  const auto found = std::ranges::find(entries, token_id, &TokenCertificateEntry::token_id);
  if (found == entries.end()) return std::nullopt;
  return std::move(*found);
}

Task<Result<TokenCertificateEntry>> select_token(SigningService& service, TokenChoiceRequest request,
                                                 CancellationSignal& cancellation) {
  if (cancellation.fired()) co_return std::unexpected(website_disconnected_error());
  const std::string& preferred_id = request.preferred_token_id;
  auto tokens = co_await list_available_tokens(service, [&](const TokenCertificateEntry& entry) {
    return preferred_id.empty() || entry.token_id == preferred_id;
  });
  if (!tokens) co_return pass_on(tokens);

  const auto eligible = [&](const TokenCertificateEntry& entry) {
    return token_is_eligible(service, request.origin, request.signature_count, entry);
  };
  if (!preferred_id.empty()) {
    auto preferred = find_certificate_entry(std::move(*tokens), preferred_id);
    if (!preferred) co_return failure("token_not_found", "USB token không còn tồn tại hoặc đã bị rút");
    if (!eligible(*preferred))
      co_return failure("no_eligible_token", "không có token đủ quyền hoặc quota cho origin này");
    co_return std::move(*preferred);
  }

  std::erase_if(*tokens, [&](const TokenCertificateEntry& entry) { return !eligible(entry); });
  if (tokens->empty())
    co_return failure("no_eligible_token", "không có token nào đủ quyền hoặc quota cho origin này");
  if (tokens->size() == 1) co_return std::move(tokens->front());

  ConfirmationRequest question{
      .id = new_uuid(),
      .title = std::move(request.title),
      .choices = token_choice_items(*tokens, service.clock()),
      .website = request.origin,
      .content = "Chọn một token cục bộ hoặc token từ xa còn quyền ký cho origin này."};
  auto answer = co_await await_local_confirmation(std::move(question), service, cancellation);
  if (!answer) co_return pass_on(answer);
  if (cancellation.fired()) co_return std::unexpected(website_disconnected_error());
  if (!answer->approved) co_return failure("signing_rejected", "local operator rejected token selection");
  if (!answer->selected_id) co_return failure("token_selection_required", "cần chọn một token để ký");

  // The person took their time: a share may have ended since.
  auto chosen = find_certificate_entry(std::move(*tokens), *answer->selected_id);
  if (!chosen || !eligible(*chosen))
    co_return failure("no_eligible_token", "token đã chọn không còn đủ quyền hoặc quota");
  co_return std::move(*chosen);
}

}  // namespace vezuz_izev
