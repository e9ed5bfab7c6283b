#pragma once

#include <array>
#include <optional>

#include "foundation/bytes.hpp"
#include "foundation/secret.hpp"

// The few primitives that several floors need, over OpenSSL. A failure of the library itself (no memory, no
// random source) throws: no caller could go on.
namespace vezuz_izev {

// For code in other people's processes, which may be called from their exit handlers. OpenSSL takes itself
// apart in one of its own and crashes when it is used afterwards. This keeps it from doing so where it has
// not been used yet, and is false when it is too late.
bool keep_crypto_library_alive();

using Sha1 = std::array<std::uint8_t, 20>;
using Sha256 = std::array<std::uint8_t, 32>;

Sha1 sha1(ByteView bytes);
Sha256 sha256(ByteView bytes);
Sha256 hmac_sha256(ByteView key, ByteView message);

void random_bytes(std::span<std::uint8_t> target);
bool equal_in_constant_time(ByteView left, ByteView right);

// Block modes without padding: the input's length must be a multiple of the block's. AES takes 16- or 32-byte
// keys, triple DES 24-byte keys.
Bytes aes_cbc_encrypt(ByteView key, ByteView iv, ByteView plain);
Bytes aes_cbc_decrypt(ByteView key, ByteView iv, ByteView sealed);
Bytes aes_ecb_encrypt(ByteView key, ByteView plain);
Bytes triple_des_ecb_encrypt(ByteView key, ByteView plain);

// AES-256-GCM; the 16-byte tag stands behind the encrypted bytes. Opening gives nothing when the tag does not
// fit.
Bytes aes_gcm_seal(ByteView key, ByteView nonce, ByteView additional, ByteView plain);
std::optional<SecretBytes> aes_gcm_open(ByteView key, ByteView nonce, ByteView additional, ByteView sealed);

}  // namespace vezuz_izev
