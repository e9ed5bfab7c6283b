#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "bridge-protocol/records.hpp"
#include "foundation/bytes.hpp"
#include "foundation/secret.hpp"
#include "foundation/time.hpp"

// What the agent and the PKCS#11 module must agree on, byte for byte. Both hold the agent key; its text, not
// its decoded bytes, is the key of every proof here.
namespace vezuz_izev::bridge_protocol {

inline constexpr std::string_view KEY_FILE_NAME = "pkcs11-agent.key";

// The key text in what its file holds: without the ASCII white space behind it.
SecretText key_text_of(const SecretBytes& file_content);

inline constexpr std::string_view HEALTH_PATH = "/health";
inline constexpr std::string_view TOKENS_PATH = "/v1/tokens";
inline constexpr std::string_view LOGIN_PATH = "/v1/session/login";
inline constexpr std::string_view SIGN_PATH = "/v1/session/sign";
inline constexpr std::string_view LOGOUT_PATH = "/v1/session/logout";
inline constexpr std::string_view PREPARE_PATH = "/v1/signing/prepare";
inline constexpr std::string_view COMPLETE_PATH = "/v1/signing/complete";

inline constexpr std::string_view AUTHORIZATION_SCHEME = "HMAC-SHA256 ";
inline constexpr std::string_view TIMESTAMP_HEADER = "X-Vezuz-Izev-Timestamp";
inline constexpr std::string_view NONCE_HEADER = "X-Vezuz-Izev-Nonce";
inline constexpr std::string_view REPLY_MAC_HEADER = "x-vezuz-izev-response-hmac";

inline constexpr std::string_view VERSION_LINE = "v1";
inline constexpr std::string_view REPLY_TAG = "RESPONSE";
inline constexpr std::string_view PIN_LINE = "PIN";
inline constexpr std::string_view PIN_KEY_LABEL = "vezuz-izev-pkcs11-pin-v1";

// Stands for every native application where a grant names the origins it is for.
inline constexpr std::string_view NATIVE_APPLICATIONS_ORIGIN = "https://pkcs11.invalid";

// Whole seconds since 1970, and 0 for a clock that stands before.
std::uint64_t timestamp_of(UtcTime time);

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

inline constexpr std::size_t PIN_NONCE_SIZE = 12;

struct SealedPin {
  Bytes nonce;
  Bytes ciphertext;  // the tag at its end
};

SealedPin seal_pin(std::string_view key_text, const LoginBinding& login, const SecretText& pin);

// Nothing when it was sealed for another login or under another key.
std::optional<SecretText> open_pin(std::string_view key_text, const LoginBinding& login,
                                   const SealedPin& sealed);

}  // namespace vezuz_izev::bridge_protocol
