#pragma once

// Speaks to tokens of the ePass2003 family: finds them, reads their certificates, presents the PIN, signs.
//
// All of it blocks; nothing here starts a thread or keeps anything. Whatever happens, no verified PIN stays
// behind on a card. One of another kind is left alone; over USB, it must be asked for its kind first.
#include "viri-token/certificate.hpp"
#include "viri-token/pcsc.hpp"
#include "viri-token/signing.hpp"
#include "viri-token/usb.hpp"
#include "viri-token/watcher.hpp"

namespace vezuz_izev {

// One certificate out of all that are plugged in.
struct CertificateChoice {
  std::string certificate_id;  // read by parse_certificate_id; a SHA-256 fingerprint names just one
  StartKeys start_keys = {};
};

// ---- One token

// Out of every other program's reach for as long as this lives.
struct HeldCard {
  std::unique_ptr<CardConnection> connection;
  CardTransaction transaction;
};

// Waits for the end of another program's transaction, however long that is. Nothing where the port is empty
// or holds another kind of card.
TokenResult<std::optional<HeldCard>> hold_card(TokenPorts& ports, const std::string& port);

TokenResult<std::vector<CardCertificate>> read_certificates(HeldCard& card, const StartKeys& start_keys);

// A token that is ready to sign with the key of one certificate, as in
//
//   sign_sha256_digests_on_card(token.channel, token.key, pin, digests)
struct OpenToken {
  HeldCard card;
  SecureChannel channel;
  CardKeyPair key;
};
TokenResult<OpenToken> open_token(HeldCard card, const CertificateChoice& choice);

TokenResult<> verify_pin_on_card(OpenToken& token, const SecretText& pin);

// ---- Whichever token it is

struct PortCertificate {
  std::string port;  // the reader or device that holds the token
  CardCertificate certificate;
};

// The certificates of every usable token. A port that fails is passed over; its error is returned only when
// no certificate was read at all. No reader or no token gives an empty list.
TokenResult<std::vector<PortCertificate>> read_token_certificates(TokenPorts& ports,
                                                                  const StartKeys& start_keys = {});

// These look through the ports for the token that holds the certificate, passing over those that cannot be
// read; when none holds it, an error tells of a port that another program keeps for itself. All digests are
// signed through one secure channel and after one presentation of the PIN.
//
//   const auto ports = pcsc_ports();
//   auto signatures = sign_sha256_digests_on_token(*ports, {fingerprint}, pin, digests);
TokenResult<> verify_pin_on_token(TokenPorts& ports, const CertificateChoice& choice, const SecretText& pin);
TokenResult<std::vector<CardSignature>> sign_sha256_digests_on_token(TokenPorts& ports,
                                                                     const CertificateChoice& choice,
                                                                     const SecretText& pin,
                                                                     std::span<const Sha256> digests);

}  // namespace vezuz_izev
