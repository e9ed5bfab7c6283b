#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/bytes.hpp"
#include "foundation/secret.hpp"

// What the agent and the PKCS#11 module must agree on, byte for byte. Both hold the agent key; its text, not
// its decoded bytes, is the key of every proof here.
namespace vezuz_izev::bridge_protocol {

inline constexpr std::string_view VERSION_LINE = "v1";
inline constexpr std::string_view REPLY_TAG = "RESPONSE";
inline constexpr std::string_view PIN_LINE = "PIN";
inline constexpr std::string_view PIN_KEY_LABEL = "vezuz-izev-pkcs11-pin-v1";

// Stands for every native application where a grant names the origins it is for.
inline constexpr std::string_view NATIVE_APPLICATIONS_ORIGIN = "https://pkcs11.invalid";

// The proofs as 64 upper-case hexadecimal digits.
std::string request_mac(std::string_view key_text, std::string_view method, std::string_view path,
                        std::uint64_t timestamp, std::string_view nonce, ByteView body);
std::string reply_mac(std::string_view key_text, std::string_view nonce, unsigned status, ByteView body);

// Compares a proof with what the other side sent, 64 digits in either case, in constant time.
bool mac_matches(std::string_view computed, std::string_view received);

// Binds an encrypted PIN to the login that carries it.
struct LoginBinding {
  std::string_view request_id;
  std::string_view token_id;
  std::string_view certificate_fingerprint;
};

struct SealedPin {
  Bytes nonce;
  Bytes ciphertext;  // the tag at its end
};

SealedPin seal_pin(std::string_view key_text, const LoginBinding& login, const SecretText& pin);

// Nothing when it was sealed for another login or under another key.
std::optional<SecretText> open_pin(std::string_view key_text, const LoginBinding& login,
                                   const SealedPin& sealed);

}  // namespace vezuz_izev::bridge_protocol
