#include "integrations/pkcs11/catalog.hpp"

#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/encoding.hpp"
#include "foundation/rsa_key.hpp"
#include "foundation/text.hpp"
#include "integrations/pkcs11/routes.hpp"
#include "signing/permissions.hpp"
#include "signing/token_choice.hpp"
#include "viri-token/card_facts.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

using namespace bridge_protocol;

constexpr std::size_t MAX_CERTIFICATES_SIZE = 3 << 20;

CatalogToken catalog_token(const TokenCertificateEntry& entry) {
  const bool takes_pin = !entry.authentication_label;
  return {.token_id = entry.token_id,
          .provider = entry.provider,
          .company_name = entry.company_name,
          .display_name = entry.display_name,
          .tax_code = entry.tax_code,
          .certificate_subject = entry.certificate_subject,
          .certificate_serial = entry.certificate_serial,
          .certificate_fingerprint = entry.certificate_fingerprint,
          .certificate_der_base64url = base64url(entry.certificate_der),
          .source = entry.remote ? bridge_protocol::TokenSource::remote : bridge_protocol::TokenSource::local,
          .authentication =
              takes_pin ? TokenAuthentication::usb_pin : TokenAuthentication::system_user_verification,
          .authentication_label = entry.authentication_label,
          .quota_remaining = entry.quota_remaining,
          .min_pin_len = takes_pin ? card_facts::SHORTEST_PIN : 0,
          .max_pin_len = takes_pin ? card_facts::LONGEST_PIN : 0,
          .mechanisms = {std::string(SHA256_RSA_PKCS_MECHANISM)}};
}

bool can_be_listed(const TokenCertificateEntry& entry) {
  return has_valid_metadata(catalog_token(entry)) && is_printable_text(entry.certificate_fingerprint, 128) &&
         entry.certificate_der.size() <= MAX_CERTIFICATE_SIZE;
}

// The module refuses a whole catalog for one such certificate, and another machine may send anything.
bool module_takes_certificate(const TokenCertificateEntry& entry) {
  const auto certificate = Certificate::parse(entry.certificate_der);
  const auto key = certificate ? certificate->rsa_public_key() : std::nullopt;
  return key && is_usable_key(*key) &&
         equal_ignoring_ascii_case(entry.certificate_fingerprint, certificate->sha256_fingerprint());
}

// By this machine's permissions or by the holder's grant; a wildcard does not count.
Result<bool> is_granted_to_programs(SigningService& service, const std::string& token_id) {
  const auto missing = missing_permissions(*service.store, std::string(NATIVE_APPLICATIONS_ORIGIN), token_id);
  if (!missing) return pass_on(missing);
  if (!missing->pair_website && !missing->allow_token) return true;
  if (!service.remote_tokens) return false;

  RemoteTokenRegistry& registry = *service.remote_tokens;
  prune_expired_remote_tokens(registry);
  std::shared_lock lock(registry.mutex);
  const auto entry = registry.entries.find(token_id);
  return entry != registry.entries.end() &&
         std::ranges::count(entry->second.origins, NATIVE_APPLICATIONS_ORIGIN) > 0;
}

}  // namespace

Result<std::vector<TokenCertificateEntry>> build_token_catalog(SigningService& service,
                                                               std::vector<TokenCertificateEntry> tokens) {
  std::vector<TokenCertificateEntry> catalog;
  std::size_t certificates_size = 0;
  for (TokenCertificateEntry& token : tokens) {
    if (token.status != "ready" || token.certificate_der.empty()) continue;
    if (token.remote && !(can_be_listed(token) && module_takes_certificate(token))) continue;
    if (!can_be_listed(token))
      return failure("invalid_token_metadata",
                     "token catalog contains invalid or oversized PKCS#11 metadata");
    const auto granted = token.remote ? is_granted_to_programs(service, token.token_id) : true;
    if (!granted) return pass_on(granted);
    if (!*granted || token.quota_remaining.value_or(1) <= 0) continue;

    const bool too_large = certificates_size + token.certificate_der.size() > MAX_CERTIFICATES_SIZE;
    const bool too_many = catalog.size() == MAX_CATALOG_TOKENS;
    if (token.remote && (too_large || too_many)) continue;
    if (too_large)
      return failure("token_catalog_too_large", "PKCS#11 token catalog exceeds the supported size");
    if (too_many)
      return failure("token_catalog_too_large", "PKCS#11 token catalog exceeds the supported limit");
    certificates_size += token.certificate_der.size();
    catalog.push_back(std::move(token));
  }
  return catalog;
}

Task<Result<std::optional<TokenCertificateEntry>>> find_token_again(SigningService& service,
                                                                    const TokenCertificateEntry& token) {
  auto tokens = co_await refresh_token_list(service);
  if (!tokens) co_return pass_on(tokens);
  for (TokenCertificateEntry& entry : *tokens)
    if (entry.status == "ready" && entry.token_id == token.token_id && entry.remote == token.remote &&
        equal_ignoring_ascii_case(entry.certificate_fingerprint, token.certificate_fingerprint))
      co_return std::move(entry);
  co_return std::nullopt;
}

// Programs ask for this every second; so it touches no token.
Task<Reply> handle_bridge_tokens(BridgeCall call) {
  const auto catalog = build_token_catalog(call.service, list_local_and_remote_tokens(call.service));
  if (!catalog) co_return refusal(503, catalog.error());
  CatalogResponse response;
  std::ranges::transform(*catalog, std::back_inserter(response.tokens), catalog_token);
  co_return answer(response);
}

}  // namespace vezuz_izev::pkcs11
