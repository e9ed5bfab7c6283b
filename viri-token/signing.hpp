#pragma once

#include "foundation/crypto.hpp"
#include "viri-token/certificate.hpp"

// PIN and signature on a card whose secure channel stands.
namespace vezuz_izev {

struct CardSignature {
  Bytes signature;  // RSA PKCS#1 v1.5, as long as the modulus
  CardCertificate certificate;
  bool verified = false;  // checked against the certificate; always so when signing succeeded
};

// 4 to 16 bytes, none of them zero.
TokenResult<SecretText> check_pin_text(std::string_view pin);

// Gives the tries that were left before. With one try left, or none, the PIN is not presented: that try is
// for the person who knows it.
TokenResult<unsigned> authenticate_card_pin(SecureChannel& channel, const SecretText& pin);

// One signature for each digest, in their order, after one presentation of the PIN.
TokenResult<std::vector<CardSignature>> sign_sha256_digests_on_card(SecureChannel& channel,
                                                                    const CardKeyPair& key,
                                                                    const SecretText& pin,
                                                                    std::span<const Sha256> digests);
TokenResult<std::vector<CardSignature>> sign_sha1_digests_on_card(SecureChannel& channel,
                                                                  const CardKeyPair& key,
                                                                  const SecretText& pin,
                                                                  std::span<const Sha1> digests);

// A PIN failure counts before a failure to let the card go.
TokenResult<> pin_validation_outcome(const std::optional<TokenResult<unsigned>>& pin,
                                     const TokenResult<>& disconnect);

}  // namespace vezuz_izev
