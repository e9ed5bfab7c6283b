#include "viri-token/signing.hpp"

#include <fmt/format.h>

#include "foundation/wanted_work.hpp"
#include "viri-token/card_facts.hpp"
#include "viri-token/card_files.hpp"

namespace vezuz_izev {
namespace {

constexpr std::uint8_t GET_CHALLENGE = 0x84;
constexpr std::uint8_t PIN = 0x82;
constexpr std::uint8_t CHOOSE = 0x22;
constexpr std::uint8_t SIGN = 0x2A;
constexpr unsigned CHALLENGE_SIZE = 8;

// What stands before a digest inside an RSA PKCS#1 v1.5 signature: "this is a SHA-1 (SHA-256) of 20 (32)
// bytes".
constexpr std::uint8_t SHA1_NAME[] = {0x30, 0x21, 0x30, 0x09, 0x06, 0x05, 0x2B, 0x0E,
                                      0x03, 0x02, 0x1A, 0x05, 0x00, 0x04, 0x14};
constexpr std::uint8_t SHA256_NAME[] = {0x30, 0x31, 0x30, 0x0D, 0x06, 0x09, 0x60, 0x86, 0x48, 0x01,
                                        0x65, 0x03, 0x04, 0x02, 0x01, 0x05, 0x00, 0x04, 0x20};
constexpr std::size_t LEAST_FILLING = 8;

std::optional<unsigned> tries_told_by(std::uint16_t status) {
  if ((status & 0xFFF0) != 0x63C0) return std::nullopt;
  return status & 0x000F;
}

TokenResult<Bytes> get_challenge(SecureChannel& channel) {
  auto answer = channel.send({GET_CHALLENGE, 0, 0, {}, CHALLENGE_SIZE});
  if (!answer) return pass_on(answer);
  if (!answer->ok()) return unexpected_status("PIN challenge", answer->status);
  if (answer->data.size() != CHALLENGE_SIZE)
    return protocol_failure("PIN challenge has an unexpected length");
  return std::move(answer->data);
}

TokenResult<unsigned> query_tries(SecureChannel& channel) {
  const auto challenge = get_challenge(channel);  // the query uses it up
  if (!challenge) return pass_on(challenge);
  const auto answer = channel.send({PIN, card_facts::PIN_METHOD, card_facts::PIN_REFERENCE});
  if (!answer) return pass_on(answer);
  const auto tries = tries_told_by(answer->status);
  if (!tries) return unexpected_status("PIN retry query", answer->status);
  return *tries;
}

struct ReadyForPin {
  unsigned tries;
  Bytes challenge;
};

// All that comes before the PIN.
TokenResult<ReadyForPin> prepare_for_pin(SecureChannel& channel) {
  const auto selected = select_application(channel);
  if (!selected) return pass_on(selected);
  const auto tries = query_tries(channel);
  if (!tries) return pass_on(tries);
  if (*tries <= card_facts::LAST_TRIES_KEPT)
    return std::unexpected(
        ViriTokenError{.kind = ViriTokenError::Kind::pin_tries_too_low, .remaining_tries = *tries});
  auto challenge = get_challenge(channel);
  if (!challenge) return pass_on(challenge);
  return ReadyForPin{*tries, std::move(*challenge)};
}

// The PIN never crosses the wire: it makes the key under which the card's challenge is encrypted.
Bytes prove_pin(const SecretText& pin, ByteView challenge) {
  Sha1 digest = sha1(pin.as_bytes());
  SecretBytes key(digest.size() + 4);
  key.append(digest);
  wipe(digest);
  key.append(Bytes{0, 0, 0, static_cast<std::uint8_t>(pin.size())});
  return triple_des_ecb_encrypt(key.view(), challenge);
}

Bytes padded_block(ByteView digest_name, ByteView digest, std::size_t size) {
  const std::size_t filling = size - 3 - digest_name.size() - digest.size();
  return joined({Bytes{0x00, 0x01}, Bytes(filling, 0xFF), Bytes{0x00}, digest_name, digest});
}

TokenResult<Bytes> sign_block(SecureChannel& channel, std::uint16_t key_file, const Bytes& block) {
  const Bytes key{static_cast<std::uint8_t>(key_file >> 8), static_cast<std::uint8_t>(key_file)};
  const auto chosen = channel.send({CHOOSE, card_facts::CHOOSE_KEY[0], card_facts::CHOOSE_KEY[1],
                                    joined({card_facts::CHOOSE_KEY_DATA, key})});
  if (!chosen) return pass_on(chosen);
  if (!chosen->ok()) return unexpected_status("choosing the private key", chosen->status);

  auto answer = channel.send(
      {SIGN, card_facts::SIGN[0], card_facts::SIGN[1], block, static_cast<unsigned>(block.size())});
  if (!answer) return pass_on(answer);
  if (!answer->ok()) return unexpected_status("signing", answer->status);
  if (answer->data.size() != block.size())
    return protocol_failure("token returned an unexpected signature length");
  return std::move(answer->data);
}

template <class Digest>
TokenResult<std::vector<CardSignature>> sign_digests(SecureChannel& channel, const CardKeyPair& key,
                                                     const SecretText& pin, std::span<const Digest> digests,
                                                     DigestKind kind, ByteView digest_name) {
  const Certificate& certificate = key.certificate.certificate;
  const std::size_t size = certificate.rsa_modulus_size();
  if (size < 3 + LEAST_FILLING + digest_name.size() + std::tuple_size_v<Digest>)
    return token_failure(ViriTokenError::Kind::cryptography, "RSA key is too short for this digest");

  const auto tries = authenticate_card_pin(channel, pin);
  if (!tries) return pass_on(tries);

  std::vector<CardSignature> signatures;
  signatures.reserve(digests.size());
  for (const Digest& digest : digests) {
    end_if_unwanted();
    auto signature = sign_block(channel, key.key_file, padded_block(digest_name, digest, size));
    if (!signature) return pass_on(signature);
    if (!certificate.verifies(kind, digest, *signature))
      return token_failure(ViriTokenError::Kind::signature_verification,
                           "signature does not fit the certificate's public key");
    signatures.push_back({std::move(*signature), key.certificate, true});
  }
  return signatures;
}

}  // namespace

TokenResult<SecretText> check_pin_text(std::string_view pin) {
  const auto invalid = [](std::string text) {
    return token_failure(ViriTokenError::Kind::invalid_argument, std::move(text));
  };
  if (pin.size() < card_facts::SHORTEST_PIN || pin.size() > card_facts::LONGEST_PIN)
    return invalid(fmt::format("PIN must contain between {} and {} bytes", card_facts::SHORTEST_PIN,
                               card_facts::LONGEST_PIN));
  if (pin.find('\0') != pin.npos) return invalid("PIN contains a NUL byte");
  return SecretText::copy_of(pin);
}

TokenResult<unsigned> authenticate_card_pin(SecureChannel& channel, const SecretText& pin) {
  auto prepared = prepare_for_pin(channel);
  const bool was_refused = !prepared && prepared.error().kind == ViriTokenError::Kind::pin_tries_too_low;
  if (!prepared && !was_refused) prepared = prepare_for_pin(channel);  // it may have been disturbed
  if (!prepared) return pass_on(prepared);

  const Bytes proof = prove_pin(pin, prepared->challenge);
  end_if_unwanted();  // no try is spent for somebody who has gone
  const auto answer = channel.send({PIN, card_facts::PIN_METHOD, card_facts::PIN_REFERENCE, proof});
  if (!answer) return pass_on(answer);
  if (!answer->ok())
    return std::unexpected(ViriTokenError{.kind = ViriTokenError::Kind::pin_rejected,
                                          .code = answer->status,
                                          .remaining_tries = tries_told_by(answer->status)});
  return prepared->tries;
}

TokenResult<std::vector<CardSignature>> sign_sha256_digests_on_card(SecureChannel& channel,
                                                                    const CardKeyPair& key,
                                                                    const SecretText& pin,
                                                                    std::span<const Sha256> digests) {
  return sign_digests(channel, key, pin, digests, DigestKind::sha256, SHA256_NAME);
}

TokenResult<std::vector<CardSignature>> sign_sha1_digests_on_card(SecureChannel& channel,
                                                                  const CardKeyPair& key,
                                                                  const SecretText& pin,
                                                                  std::span<const Sha1> digests) {
  return sign_digests(channel, key, pin, digests, DigestKind::sha1, SHA1_NAME);
}

TokenResult<> pin_validation_outcome(const std::optional<TokenResult<unsigned>>& pin,
                                     const TokenResult<>& disconnect) {
  if (!pin) return protocol_failure("PIN validation matched a token but returned no result");
  if (!*pin) return std::unexpected(pin->error());
  return disconnect;
}

}  // namespace vezuz_izev
