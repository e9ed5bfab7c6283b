#include "pkcs11-provider/standalone_backend.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "settings/settings.hpp"
#include "viri-token/viri_token.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using Kind = BackendError::Kind;

constexpr auto LIST_LIFETIME = std::chrono::seconds(2);

constexpr std::string_view COUNTRY = "2.5.4.6";

constexpr std::string_view VIRI_AUTHORITIES[] = {
    "VIRI-CA",
    "VIRI ROOT CA",
    "VIRI-CA SHA256",
    "VIRI-CA SHA-256",
    "VIRI CERTIFICATION AUTHORITY",
    "VIRI CERTIFICATION AUTHORITY SHA256",
    "VIRI CERTIFICATION AUTHORITY SHA-256",
};

std::string normalize_name_text(std::string_view text) {
  return upper_case(fmt::to_string(fmt::join(split_words(text), " ")));
}

bool has_attribute(const DistinguishedName& name, std::string_view type,
                   bool (*is_wanted)(std::string_view)) {
  return std::ranges::any_of(name, [&](const NameAttribute& attribute) {
    return attribute.type == type && attribute.is_common_text() &&
           is_wanted(normalize_name_text(as_text(attribute.value)));
  });
}

// A token may hold its authority's own certificate too, which has no key there and must not take the slot.
bool is_offered(const CardCertificate& card) {
  return card.has_private_key && viri_issuer_filter(parse_name(card.certificate.issuer_der()).value());
}

BackendError map_viri_error(const ViriTokenError& error) {
  switch (error.kind) {
    case ViriTokenError::Kind::not_found:
      return {Kind::token_not_present};
    case ViriTokenError::Kind::pin_tries_too_low:
      return {Kind::pin_locked};
    case ViriTokenError::Kind::pin_rejected:
      return {error.remaining_tries == 0U ? Kind::pin_locked : Kind::pin_incorrect};
    case ViriTokenError::Kind::invalid_argument:
      return {Kind::data_length_invalid};
    default:
      return {Kind::device_error, error.display_text()};
  }
}

BackendResult<BackendToken> viri_token_record(const CardCertificate& card) {
  auto key = card.certificate.rsa_public_key();
  if (!key) return device_failure("VIRI signing certificate is not RSA");
  BackendToken token{.token_id = "viri:" + ascii_lower(card.sha256_fingerprint),
                     .label = "VIRI signing certificate",
                     .manufacturer = "VIRI JSC",
                     .model = "ePass2003",
                     .serial_number = card.serial_number,
                     .slot_description = "VIRI ePass2003 USB Token",
                     .key_label = "VIRI RSA signing key",
                     .key_id = copy_bytes(sha1(card.der())),
                     .mechanisms = {BackendMechanism::sha256_rsa_pkcs},
                     .min_pin_len = card_facts::SHORTEST_PIN,
                     .max_pin_len = card_facts::LONGEST_PIN};
  take_from_certificate(token, card.certificate, std::move(*key));
  return token;
}

BackendResult<std::vector<BackendToken>> enumerate_viri_tokens(TokenPorts& ports) {
  const auto found = read_token_certificates(ports, settings::TOKEN_START_KEYS);
  // It may be anybody's card, and programs load no module that cannot list its slots.
  if (!found && found.error().card_is_silent()) return {};
  if (!found) return std::unexpected(map_viri_error(found.error()));
  std::vector<BackendToken> tokens;
  for (const auto& [port, card] : *found) {
    if (!is_offered(card)) continue;
    auto token = viri_token_record(card);
    if (!token) return pass_on(token);
    if (tokens.empty() || token->token_id < tokens.front().token_id) tokens = {std::move(*token)};
  }
  return tokens;
}

CertificateChoice choice_of(const BackendToken& token) {
  return {.certificate_id = hex_upper(sha256(token.certificate_der)),
          .start_keys = settings::TOKEN_START_KEYS};
}

// A token's identifier is the digest of its certificate: while that is listed, it is the token of the login.
class StandaloneSession final : public BackendSession {
 public:
  StandaloneSession(const StandaloneBackend::OpenPorts& open_ports, TokenListCache& token_cache,
                    BackendToken token, SecretText pin)
      : open_ports_(open_ports), token_cache_(token_cache), token_(std::move(token)), pin_(std::move(pin)) {}

  bool needs_confirmation() const override { return true; }

  BackendResult<Bytes> sign(BackendMechanism mechanism, ByteView key_id, ByteView data) override {
    if (mechanism != BackendMechanism::sha256_rsa_pkcs) return backend_failure(Kind::mechanism_invalid);
    if (!std::ranges::equal(key_id, token_.key_id))
      return backend_failure(Kind::general_error, "private-key object does not match the C_Login token");
    if (const auto present = token_cache_.fresh_token(token_.token_id); !present) return pass_on(present);

    const Sha256 digests[] = {sha256(data)};
    auto signatures = sign_sha256_digests_on_token(*open_ports_(), choice_of(token_), pin_, digests);
    if (!signatures) return std::unexpected(map_viri_error(signatures.error()));
    CardSignature& made = signatures->at(0);
    if (!made.verified || made.certificate.der() != token_.certificate_der)
      return device_failure("VIRI backend signature identity does not match the C_Login token");
    return std::move(made.signature);
  }

  BackendResult<> logout() override { return {}; }

 private:
  const StandaloneBackend::OpenPorts& open_ports_;
  TokenListCache& token_cache_;
  BackendToken token_;
  SecretText pin_;
};

}  // namespace

bool standalone_mode_is_set() {
  const char* value = std::getenv("VEZUZ_IZEV_PKCS11_STANDALONE");
  return value && std::string_view(value) == "1";
}

bool viri_issuer_filter(const DistinguishedName& issuer) {
  return has_attribute(issuer, COUNTRY, [](std::string_view text) { return text == "VN"; }) &&
         has_attribute(
             issuer, ORGANISATION_TYPE,
             [](std::string_view text) { return std::ranges::count(split_words(text), "VIRI") > 0; }) &&
         has_attribute(issuer, COMMON_NAME_TYPE,
                       [](std::string_view text) { return std::ranges::count(VIRI_AUTHORITIES, text) > 0; });
}

StandaloneBackend::StandaloneBackend(OpenPorts open_ports, SteadyClock clock)
    : open_ports_(std::move(open_ports)), token_cache_(LIST_LIFETIME, std::move(clock), [this] {
        return enumerate_viri_tokens(*open_ports_());
      }) {}

BackendResult<std::unique_ptr<BackendSession>> StandaloneBackend::login(const std::string& token_id,
                                                                        SecretText pin) {
  auto token = token_cache_.fresh_token(token_id);
  if (!token) return pass_on(token);
  if (!check_pin_text(pin.view())) return backend_failure(Kind::pin_invalid);

  const auto accepted = verify_pin_on_token(*open_ports_(), choice_of(*token), pin);
  if (!accepted) return std::unexpected(map_viri_error(accepted.error()));
  if (const auto still_there = token_cache_.fresh_token(token_id); !still_there) return pass_on(still_there);
  return std::make_unique<StandaloneSession>(open_ports_, token_cache_, std::move(*token), std::move(pin));
}

}  // namespace vezuz_izev::pkcs11_provider
