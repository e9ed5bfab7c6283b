#include "foundation/crypto.hpp"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <memory>
#include <stdexcept>

namespace vezuz_izev {
namespace {

using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

constexpr std::size_t GCM_TAG_SIZE = 16;

void require(bool success, const char* what) {
  if (!success) throw std::runtime_error(std::string("cryptographic library failed: ") + what);
}

template <std::size_t N>
std::array<std::uint8_t, N> digest(ByteView bytes, const EVP_MD* algorithm) {
  std::array<std::uint8_t, N> result;
  require(EVP_Digest(bytes.data(), bytes.size(), result.data(), nullptr, algorithm, nullptr) == 1, "digest");
  return result;
}

enum class Direction { decrypt = 0, encrypt = 1 };

Bytes run_blocks(const EVP_CIPHER* cipher, ByteView key, ByteView iv, ByteView input, Direction direction) {
  require(key.size() == static_cast<std::size_t>(EVP_CIPHER_get_key_length(cipher)), "key length");
  require(input.size() % static_cast<std::size_t>(EVP_CIPHER_get_block_size(cipher)) == 0, "block length");
  CipherContext context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  const int way = static_cast<int>(direction);
  require(context && EVP_CipherInit_ex(context.get(), cipher, nullptr, key.data(), iv.data(), way) == 1,
          "cipher");
  EVP_CIPHER_CTX_set_padding(context.get(), 0);
  Bytes output(input.size());
  int length = 0;
  if (!input.empty())
    require(EVP_CipherUpdate(context.get(), output.data(), &length, input.data(),
                             static_cast<int>(input.size())) == 1,
            "cipher");
  return output;
}

const EVP_CIPHER* aes_cbc(ByteView key) {
  return key.size() == 32 ? EVP_aes_256_cbc() : EVP_aes_128_cbc();
}

CipherContext gcm_context(ByteView key, ByteView nonce, ByteView additional, Direction direction) {
  require(key.size() == 32 && nonce.size() == 12, "AES-GCM key or nonce length");
  CipherContext context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  const int way = static_cast<int>(direction);
  require(context && EVP_CipherInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key.data(), nonce.data(),
                                       way) == 1,
          "AES-GCM");
  int length = 0;
  if (!additional.empty())
    require(EVP_CipherUpdate(context.get(), nullptr, &length, additional.data(),
                             static_cast<int>(additional.size())) == 1,
            "AES-GCM");
  return context;
}

}  // namespace

bool keep_crypto_library_alive() {
  return OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr) == 1;
}

Sha1 sha1(ByteView bytes) {
  return digest<20>(bytes, EVP_sha1());
}
Sha256 sha256(ByteView bytes) {
  return digest<32>(bytes, EVP_sha256());
}

Sha256 hmac_sha256(ByteView key, ByteView message) {
  Sha256 result;
  const std::uint8_t no_key = 0;
  require(HMAC(EVP_sha256(), key.empty() ? &no_key : key.data(), static_cast<int>(key.size()), message.data(),
               message.size(), result.data(), nullptr) != nullptr,
          "HMAC");
  return result;
}

void random_bytes(std::span<std::uint8_t> target) {
  require(RAND_bytes(target.data(), static_cast<int>(target.size())) == 1, "random source");
}

bool equal_in_constant_time(ByteView left, ByteView right) {
  return left.size() == right.size() && CRYPTO_memcmp(left.data(), right.data(), left.size()) == 0;
}

Bytes aes_cbc_encrypt(ByteView key, ByteView iv, ByteView plain) {
  return run_blocks(aes_cbc(key), key, iv, plain, Direction::encrypt);
}

Bytes aes_cbc_decrypt(ByteView key, ByteView iv, ByteView sealed) {
  return run_blocks(aes_cbc(key), key, iv, sealed, Direction::decrypt);
}

Bytes aes_ecb_encrypt(ByteView key, ByteView plain) {
  return run_blocks(key.size() == 32 ? EVP_aes_256_ecb() : EVP_aes_128_ecb(), key, {}, plain,
                    Direction::encrypt);
}

Bytes triple_des_ecb_encrypt(ByteView key, ByteView plain) {
  return run_blocks(EVP_des_ede3_ecb(), key, {}, plain, Direction::encrypt);
}

Bytes aes_gcm_seal(ByteView key, ByteView nonce, ByteView additional, ByteView plain) {
  const auto context = gcm_context(key, nonce, additional, Direction::encrypt);
  Bytes sealed(plain.size() + GCM_TAG_SIZE);
  int length = 0;
  if (!plain.empty())
    require(EVP_CipherUpdate(context.get(), sealed.data(), &length, plain.data(),
                             static_cast<int>(plain.size())) == 1,
            "AES-GCM");
  require(EVP_CipherFinal_ex(context.get(), sealed.data() + length, &length) == 1, "AES-GCM");
  require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, GCM_TAG_SIZE,
                              sealed.data() + plain.size()) == 1,
          "AES-GCM");
  return sealed;
}

std::optional<SecretBytes> aes_gcm_open(ByteView key, ByteView nonce, ByteView additional, ByteView sealed) {
  if (sealed.size() < GCM_TAG_SIZE) return std::nullopt;
  const auto context = gcm_context(key, nonce, additional, Direction::decrypt);
  const std::size_t size = sealed.size() - GCM_TAG_SIZE;
  Bytes tag(sealed.begin() + static_cast<std::ptrdiff_t>(size), sealed.end());
  SecretBytes plain(size);
  plain.resize(size);
  int length = 0;
  if (size > 0)
    require(
        EVP_CipherUpdate(context.get(), plain.data(), &length, sealed.data(), static_cast<int>(size)) == 1,
        "AES-GCM");
  require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, GCM_TAG_SIZE, tag.data()) == 1, "AES-GCM");
  std::uint8_t rest[16];
  if (EVP_CipherFinal_ex(context.get(), rest, &length) != 1) return std::nullopt;
  return plain;
}

}  // namespace vezuz_izev
