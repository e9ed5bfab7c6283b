// Only OpenSSL's older interface takes a nonce from its caller.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "remote/wire/approval_key.hpp"

#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/obj_mac.h>

#include <stdexcept>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t SCALAR_SIZE = 32;
constexpr std::size_t POINT_SIZE = 1 + 2 * SCALAR_SIZE;

struct Release {
  void operator()(BIGNUM* number) const { BN_clear_free(number); }
  void operator()(BN_CTX* scratch) const { BN_CTX_free(scratch); }
  void operator()(EC_GROUP* group) const { EC_GROUP_free(group); }
  void operator()(EC_KEY* key) const { EC_KEY_free(key); }
  void operator()(EC_POINT* point) const { EC_POINT_clear_free(point); }
  void operator()(ECDSA_SIG* signature) const { ECDSA_SIG_free(signature); }
};
using Number = std::unique_ptr<BIGNUM, Release>;

void require(bool worked) {
  if (!worked) throw std::runtime_error("cryptographic library failed: P-256");
}

template <class T>
std::unique_ptr<T, Release> owned(T* made) {
  require(made != nullptr);
  return std::unique_ptr<T, Release>(made);
}

const EC_GROUP* curve() {
  static const auto group = owned(EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1));
  return group.get();
}

const BIGNUM* order() {
  return EC_GROUP_get0_order(curve());
}

Number number_of(ByteView bytes) {
  Number number = owned(BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr));
  BN_set_flags(number.get(), BN_FLG_CONSTTIME);
  return number;
}

bool is_scalar(const Number& number) {
  return !BN_is_zero(number.get()) && BN_cmp(number.get(), order()) < 0;
}

auto times_generator(const Number& scalar) {
  auto point = owned(EC_POINT_new(curve()));
  require(EC_POINT_mul(curve(), point.get(), scalar.get(), nullptr, nullptr, nullptr) == 1);
  return point;
}

auto empty_key() {
  auto key = owned(EC_KEY_new());
  require(EC_KEY_set_group(key.get(), curve()) == 1);
  return key;
}

// The generator of RFC 6979, 3.2, for a digest as long as the group's order.
class Nonces {
 public:
  Nonces(ByteView scalar, const Sha256& digest) {
    const auto scratch = owned(BN_CTX_new());
    const Number reduced = number_of(digest);
    Sha256 message;
    require(BN_nnmod(reduced.get(), reduced.get(), order(), scratch.get()) == 1 &&
            BN_bn2binpad(reduced.get(), message.data(), SCALAR_SIZE) == SCALAR_SIZE);
    value_.fill(1);
    stir(0, scalar, message);
    stir(1, scalar, message);
  }
  Nonces(const Nonces&) = delete;
  Nonces& operator=(const Nonces&) = delete;
  ~Nonces() {
    wipe(key_);
    wipe(value_);
  }

  Number next() {
    value_ = hmac_sha256(key_, value_);
    Number nonce = number_of(value_);
    stir(0);
    return nonce;
  }

 private:
  void stir(std::uint8_t separator, ByteView scalar = {}, ByteView message = {}) {
    Bytes input = joined({value_, {&separator, 1}, scalar, message});
    key_ = hmac_sha256(key_, input);
    value_ = hmac_sha256(key_, value_);
    wipe(input);
  }

  Sha256 key_{};
  Sha256 value_{};
};

}  // namespace

ApprovalKey ApprovalKey::generate() {
  SecretBytes scalar(SCALAR_SIZE);
  scalar.resize(SCALAR_SIZE);
  while (!is_scalar(number_of(scalar.view()))) random_bytes(scalar.bytes());
  return ApprovalKey(std::move(scalar));
}

ApprovalKey::ApprovalKey(SecretBytes scalar) : scalar_(std::move(scalar)), public_key_(POINT_SIZE) {
  const auto point = times_generator(number_of(scalar_.view()));
  require(EC_POINT_point2oct(curve(), point.get(), POINT_CONVERSION_UNCOMPRESSED, public_key_.data(),
                             POINT_SIZE, nullptr) == POINT_SIZE);
}

std::string ApprovalKey::sign_transcript(ByteView transcript) const {
  const Sha256 digest = sha256(transcript);
  Nonces nonces(scalar_.view(), digest);
  Number nonce = nonces.next();
  while (!is_scalar(nonce)) nonce = nonces.next();

  const auto scratch = owned(BN_CTX_new());
  const Number r = owned(BN_new());
  const Number inverse = owned(BN_mod_inverse(nullptr, nonce.get(), order(), scratch.get()));
  const auto key = empty_key();
  require(EC_POINT_get_affine_coordinates(curve(), times_generator(nonce).get(), r.get(), nullptr,
                                          scratch.get()) == 1 &&
          BN_nnmod(r.get(), r.get(), order(), scratch.get()) == 1 &&
          EC_KEY_set_private_key(key.get(), number_of(scalar_.view()).get()) == 1);
  const auto signature =
      owned(ECDSA_do_sign_ex(digest.data(), digest.size(), inverse.get(), r.get(), key.get()));

  Bytes der(static_cast<std::size_t>(i2d_ECDSA_SIG(signature.get(), nullptr)));
  std::uint8_t* at = der.data();
  i2d_ECDSA_SIG(signature.get(), &at);
  return base64url(der);
}

bool is_uncompressed_point(ByteView public_key) {
  return public_key.size() == POINT_SIZE && public_key.front() == 0x04;
}

bool verify_approval_signature(ByteView public_key, ByteView transcript, ByteView signature) {
  const auto key = empty_key();
  const Sha256 digest = sha256(transcript);
  // The check answers -1 for a signature that it cannot read.
  const bool verified = is_uncompressed_point(public_key) && !signature.empty() &&
                        EC_KEY_oct2key(key.get(), public_key.data(), public_key.size(), nullptr) == 1 &&
                        ECDSA_verify(0, digest.data(), digest.size(), signature.data(),
                                     static_cast<int>(signature.size()), key.get()) == 1;
  ERR_clear_error();  // TLS on this thread would take a refusal for its own
  return verified;
}

}  // namespace vezuz_izev::remote
