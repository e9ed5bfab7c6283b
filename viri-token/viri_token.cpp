#include "viri-token/viri_token.hpp"

#include <utility>

namespace vezuz_izev {
namespace {

// No certificates where the port holds no token.
TokenResult<std::vector<CardCertificate>> read_port(TokenPorts& ports, const std::string& port,
                                                    const StartKeys& keys) {
  auto card = hold_card(ports, port);
  if (!card) return pass_on(card);
  if (!*card) return {};
  return read_certificates(**card, keys);
}

// A PIN that cannot be one is refused before any card is touched.
TokenResult<OpenToken> find_token(TokenPorts& ports, const CertificateChoice& choice, const SecretText& pin) {
  const auto checked_pin = check_pin_text(pin.view());
  if (!checked_pin) return pass_on(checked_pin);
  const auto id = parse_certificate_id(choice.certificate_id);
  if (!id) return pass_on(id);
  const auto cards = ports.look();
  if (!cards) return pass_on(cards);

  ViriTokenError reason{ViriTokenError::Kind::not_found};
  for (const CardInPort& place : *cards) {
    auto card = hold_card(ports, place.port);
    if (!card && card.error().held_by_another_program()) reason = card.error();
    if (!card || !*card) continue;
    if (auto token = open_token(std::move(**card), choice)) return token;
  }
  return std::unexpected(reason);
}

}  // namespace

TokenResult<std::optional<HeldCard>> hold_card(TokenPorts& ports, const std::string& port) {
  auto connection = ports.connect(port);
  if (!connection && connection.error().no_card_present()) return std::nullopt;
  if (!connection) return pass_on(connection);
  if (!ports.is_named() && !is_epass2003_atr((*connection)->atr())) return std::nullopt;

  auto transaction = begin_card_transaction(**connection);
  if (!transaction) return pass_on(transaction);
  return HeldCard{std::move(*connection), std::move(*transaction)};
}

TokenResult<std::vector<CardCertificate>> read_certificates(HeldCard& card, const StartKeys& start_keys) {
  auto channel = start_secure_messaging(*card.connection, start_keys);
  if (!channel) return pass_on(channel);
  return read_card_certificates(*channel);
}

TokenResult<OpenToken> open_token(HeldCard card, const CertificateChoice& choice) {
  const auto id = parse_certificate_id(choice.certificate_id);
  if (!id) return pass_on(id);
  const auto open = [&]() -> TokenResult<OpenToken> {
    auto channel = start_secure_messaging(*card.connection, choice.start_keys);
    if (!channel) return pass_on(channel);
    auto key = enumerate_card_certificates(*channel, *id);
    if (!key) return pass_on(key);
    if (!*key) return token_failure(ViriTokenError::Kind::not_found);
    return OpenToken{std::move(card), std::move(*channel), std::move(**key)};
  };
  auto token = open();
  const bool was_disturbed = !token && token.error().kind != ViriTokenError::Kind::not_found;
  if (was_disturbed) return open();
  return token;
}

TokenResult<> verify_pin_on_card(OpenToken& token, const SecretText& pin) {
  const auto tries = authenticate_card_pin(token.channel, pin);
  wipe_secure_channel(token.channel);
  return pin_validation_outcome(tries, disconnect_card_session(*token.card.connection));
}

TokenResult<std::vector<PortCertificate>> read_token_certificates(TokenPorts& ports,
                                                                  const StartKeys& start_keys) {
  const auto cards = ports.look();
  if (!cards) return pass_on(cards);

  std::vector<PortCertificate> found;
  std::optional<ViriTokenError> last_error;
  for (const auto& [port, atr, insertions_and_removals] : *cards) {
    auto certificates = read_port(ports, port, start_keys);
    if (!certificates) certificates = read_port(ports, port, start_keys);  // it may have been disturbed
    if (!certificates) {
      if (ports.is_named()) return pass_on(certificates);
      last_error = certificates.error();
      continue;
    }
    for (CardCertificate& certificate : *certificates) found.push_back({port, std::move(certificate)});
  }
  if (found.empty() && last_error) return std::unexpected(*last_error);
  return found;
}

TokenResult<> verify_pin_on_token(TokenPorts& ports, const CertificateChoice& choice, const SecretText& pin) {
  auto token = find_token(ports, choice, pin);
  if (!token) return pass_on(token);
  return verify_pin_on_card(*token, pin);
}

TokenResult<std::vector<CardSignature>> sign_sha256_digests_on_token(TokenPorts& ports,
                                                                     const CertificateChoice& choice,
                                                                     const SecretText& pin,
                                                                     std::span<const Sha256> digests) {
  auto token = find_token(ports, choice, pin);
  if (!token) return pass_on(token);
  return sign_sha256_digests_on_card(token->channel, token->key, pin, digests);
}

}  // namespace vezuz_izev
