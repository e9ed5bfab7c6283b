#include "bridge-protocol/bridge_protocol.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev::bridge_protocol {
namespace {

std::string proof(std::string_view key_text, const std::string& lines) {
  return hex_upper(hmac_sha256(as_bytes(key_text), as_bytes(lines)));
}

// SHA-256 of the label, its terminating zero and the key text.
SecretBytes pin_key(std::string_view key_text) {
  SecretBytes material(PIN_KEY_LABEL.size() + 1 + key_text.size());
  material.append(as_bytes(PIN_KEY_LABEL));
  material.append(as_bytes(std::string_view("\0", 1)));
  material.append(as_bytes(key_text));
  Sha256 digest = sha256(material.view());
  SecretBytes key = SecretBytes::copy_of(digest);
  wipe(digest);
  return key;
}

std::string associated_data(const LoginBinding& login) {
  return fmt::format("{}\n{}\n{}\n{}\n{}", VERSION_LINE, PIN_LINE, login.request_id, login.token_id,
                     login.certificate_fingerprint);
}

}  // namespace

SecretText key_text_of(const SecretBytes& file_content) {
  const std::string_view text = as_text(file_content.view());
  return SecretText::copy_of(text.substr(0, text.find_last_not_of(" \t\n\f\r") + 1));
}

std::uint64_t timestamp_of(UtcTime time) {
  const auto seconds = std::chrono::floor<std::chrono::seconds>(time.time_since_epoch());
  return static_cast<std::uint64_t>(std::max<std::int64_t>(seconds.count(), 0));
}

std::string request_mac(std::string_view key_text, std::string_view method, std::string_view path,
                        std::uint64_t timestamp, std::string_view nonce, ByteView body) {
  return proof(key_text, fmt::format("{}\n{}\n{}\n{}\n{}\n{}", VERSION_LINE, method, path, timestamp, nonce,
                                     hex_upper(sha256(body))));
}

std::string reply_mac(std::string_view key_text, std::string_view nonce, unsigned status, ByteView body) {
  return proof(key_text, fmt::format("{}\n{}\n{}\n{}\n{}", VERSION_LINE, REPLY_TAG, nonce, status,
                                     hex_upper(sha256(body))));
}

bool mac_matches(std::string_view computed, std::string_view received) {
  const auto expected = decode_hex(computed);
  const auto actual = decode_hex(received);
  return expected && actual && equal_in_constant_time(*expected, *actual);
}

SealedPin seal_pin(std::string_view key_text, const LoginBinding& login, const SecretText& pin) {
  SealedPin sealed{.nonce = Bytes(PIN_NONCE_SIZE), .ciphertext = {}};
  random_bytes(sealed.nonce);
  sealed.ciphertext =
      aes_gcm_seal(pin_key(key_text).view(), sealed.nonce, as_bytes(associated_data(login)), pin.as_bytes());
  return sealed;
}

std::optional<SecretText> open_pin(std::string_view key_text, const LoginBinding& login,
                                   const SealedPin& sealed) {
  if (sealed.nonce.size() != PIN_NONCE_SIZE) return std::nullopt;
  const auto pin = aes_gcm_open(pin_key(key_text).view(), sealed.nonce, as_bytes(associated_data(login)),
                                sealed.ciphertext);
  if (!pin) return std::nullopt;
  return SecretText::copy_of(as_text(pin->view()));
}

}  // namespace vezuz_izev::bridge_protocol
