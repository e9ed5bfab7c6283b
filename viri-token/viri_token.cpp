#include "viri-token/viri_token.hpp"

#include <utility>

namespace vezuz_izev {
namespace {

// In the order in which it is taken apart: the channel's keys are wiped, the transaction ends, the card is
// reset.
struct OpenToken {
  std::unique_ptr<CardConnection> connection;
  CardTransaction transaction;
  SecureChannel channel;
};

struct MatchingToken {
  OpenToken token;
  CardKeyPair key;
};

// Nothing where the port is empty or holds another kind of card.
TokenResult<std::optional<OpenToken>> open_token(TokenPorts& ports, const std::string& port,
                                                 const StartKeys& keys) {
  auto connection = ports.connect(port);
  if (!connection && connection.error().no_card_present()) return std::nullopt;
  if (!connection) return pass_on(connection);
  if (!ports.is_named() && !is_epass2003_atr((*connection)->atr())) return std::nullopt;

  auto transaction = begin_card_transaction(**connection);
  if (!transaction) return pass_on(transaction);
  auto channel = start_secure_messaging(**connection, keys);
  if (!channel) return pass_on(channel);
  return OpenToken{std::move(*connection), std::move(*transaction), std::move(*channel)};
}

// No certificates where the port holds no token.
TokenResult<std::vector<CardCertificate>> read_port(TokenPorts& ports, const std::string& port,
                                                    const StartKeys& keys) {
  auto token = open_token(ports, port, keys);
  if (!token) return pass_on(token);
  if (!*token) return {};
  return read_card_certificates((*token)->channel);
}

// A PIN that cannot be one is refused before any card is touched.
TokenResult<MatchingToken> find_token(TokenPorts& ports, const CertificateChoice& choice,
                                      const SecretText& pin) {
  const auto checked_pin = check_pin_text(pin.view());
  if (!checked_pin) return pass_on(checked_pin);
  const auto id = parse_certificate_id(choice.certificate_id);
  if (!id) return pass_on(id);
  const auto names = ports.list();
  if (!names) return pass_on(names);

  ViriTokenError reason{ViriTokenError::Kind::not_found};
  for (const std::string& port : *names) {
    auto token = open_token(ports, port, choice.start_keys);
    if (!token && token.error().held_by_another_program()) reason = token.error();
    if (!token || !*token) continue;
    auto key = enumerate_card_certificates((*token)->channel, *id);
    if (key && *key) return MatchingToken{std::move(**token), std::move(**key)};
  }
  return std::unexpected(reason);
}

}  // namespace

TokenResult<std::vector<PortCertificate>> read_token_certificates(TokenPorts& ports,
                                                                  const StartKeys& start_keys) {
  const auto names = ports.list();
  if (!names) return pass_on(names);

  std::vector<PortCertificate> found;
  std::optional<ViriTokenError> last_error;
  for (const std::string& port : *names) {
    auto certificates = read_port(ports, port, start_keys);
    // Another program may have reset the card meanwhile.
    const bool was_disturbed = !certificates && certificates.error().kind == ViriTokenError::Kind::pcsc;
    if (was_disturbed) certificates = read_port(ports, port, start_keys);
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
  auto match = find_token(ports, choice, pin);
  if (!match) return pass_on(match);

  OpenToken& token = match->token;
  const auto tries = authenticate_card_pin(token.channel, pin);
  wipe_secure_channel(token.channel);
  token.transaction.end();
  return pin_validation_outcome(tries, disconnect_card_session(*token.connection));
}

TokenResult<std::vector<CardSignature>> sign_sha256_digests_on_token(TokenPorts& ports,
                                                                     const CertificateChoice& choice,
                                                                     const SecretText& pin,
                                                                     std::span<const Sha256> digests) {
  auto match = find_token(ports, choice, pin);
  if (!match) return pass_on(match);
  return sign_sha256_digests_on_card(match->token.channel, match->key, pin, digests);
}

TokenResult<std::vector<CardSignature>> sign_sha1_digests_on_token(TokenPorts& ports,
                                                                   const CertificateChoice& choice,
                                                                   const SecretText& pin,
                                                                   std::span<const Sha1> digests) {
  auto match = find_token(ports, choice, pin);
  if (!match) return pass_on(match);
  return sign_sha1_digests_on_card(match->token.channel, match->key, pin, digests);
}

}  // namespace vezuz_izev
