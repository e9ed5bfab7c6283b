#include "integrations/epayment247/legacy_keys.hpp"

#include <fmt/format.h>
#include <openssl/encoder.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "foundation/files.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::epayment247 {
namespace {

namespace fs = std::filesystem;

constexpr int KEY_BITS = 1024;
constexpr std::size_t LONGEST_KEY_FILE = 16 << 10;

using Key = std::shared_ptr<EVP_PKEY>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

// A path may hold bytes that no reply can carry.
template <class... Values>
std::unexpected<ServiceError> key_error(fmt::format_string<Values...> words, Values&&... values) {
  return failure("legacy_key_error", valid_utf8(fmt::format(words, std::forward<Values>(values)...)));
}

std::string library_reason() {
  const char* reason = ERR_reason_error_string(ERR_peek_last_error());
  ERR_clear_error();
  return reason != nullptr ? reason : "unknown reason";
}

KeyContext context_of(const Key& key) {
  return {EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free};
}

Result<Key> decode_key(const fs::path& file, const SecretBytes& der) {
  const auto invalid = [&](std::string_view why) {
    return key_error("EPayment legacy key {} is invalid: {}", file.native(), why);
  };
  const unsigned char* at = der.data();
  const std::unique_ptr<PKCS8_PRIV_KEY_INFO, decltype(&PKCS8_PRIV_KEY_INFO_free)> info(
      d2i_PKCS8_PRIV_KEY_INFO(nullptr, &at, static_cast<long>(der.size())), PKCS8_PRIV_KEY_INFO_free);
  Key key(info ? EVP_PKCS82PKEY(info.get()) : nullptr, EVP_PKEY_free);
  if (!key) return invalid(library_reason());
  if (at != der.data() + der.size()) return invalid("trailing data");
  if (EVP_PKEY_get_base_id(key.get()) != EVP_PKEY_RSA) return invalid("not an RSA key");
  if (EVP_PKEY_get_size(key.get()) * 8 != KEY_BITS)
    return key_error("EPayment legacy key {} must be RSA-{}", file.native(), KEY_BITS);
  // A changed bit inside one of the numbers still decodes.
  if (EVP_PKEY_pairwise_check(context_of(key).get()) != 1) return invalid(library_reason());
  return key;
}

// Straight into the wiping block: the shorter EVP_PKEY2PKCS8 frees a copy of the key without wiping it.
Result<SecretBytes> encode_key(const Key& key) {
  const std::unique_ptr<OSSL_ENCODER_CTX, decltype(&OSSL_ENCODER_CTX_free)> encoder(
      OSSL_ENCODER_CTX_new_for_pkey(key.get(), EVP_PKEY_KEYPAIR, "DER", "PrivateKeyInfo", nullptr),
      OSSL_ENCODER_CTX_free);
  SecretBytes der(LONGEST_KEY_FILE);
  unsigned char* at = der.data();
  std::size_t room = der.capacity();
  der.resize(room);
  if (!encoder || OSSL_ENCODER_to_data(encoder.get(), &at, &room) != 1)
    return key_error("cannot encode EPayment legacy RSA key: {}", library_reason());
  der.shorten(der.size() - room);
  return der;
}

Result<Key> create_key(const fs::path& file) {
  const std::string directory = file.parent_path();
  std::error_code error;
  fs::create_directories(directory, error);
  if (error)
    return key_error("cannot create EPayment legacy key directory {}: {}", directory, error.message());
  fs::permissions(directory, fs::perms::owner_all, error);
  if (error)
    return key_error("cannot protect EPayment legacy key directory {}: {}", directory, error.message());

  Key key(EVP_RSA_gen(KEY_BITS), EVP_PKEY_free);
  if (!key) return key_error("cannot generate EPayment legacy RSA key: {}", library_reason());
  auto der = encode_key(key);
  if (!der) return pass_on(der);
  if (const auto kept = create_private_file(file, as_text(der->view())); !kept)
    return key_error("cannot persist EPayment legacy key {}: {}", file.native(),
                     kept.error().reason.message());
  return key;
}

Result<Key> load_or_create_key(const fs::path& file) {
  const auto der = read_secret_file(file, LONGEST_KEY_FILE);
  if (der) return decode_key(file, *der);
  if (der.error().reason == std::errc::no_such_file_or_directory) return create_key(file);
  return key_error("cannot read EPayment legacy key {}: {}", file.native(), der.error().reason.message());
}

Result<Bytes> sign(const Key& key, DigestKind kind, ByteView digest) {
  const KeyContext context = context_of(key);
  Bytes signature(KEY_BITS / 8);
  std::size_t size = signature.size();
  if (context && EVP_PKEY_sign_init(context.get()) == 1 &&
      EVP_PKEY_CTX_set_signature_md(context.get(), kind == DigestKind::sha1 ? EVP_sha1() : EVP_sha256()) ==
          1 &&
      EVP_PKEY_sign(context.get(), signature.data(), &size, digest.data(), digest.size()) == 1)
    return signature;
  return failure("legacy_signing_failed", "EPayment legacy software signing failed: " + library_reason());
}

}  // namespace

Result<Bytes> EpaymentLegacyKeyStore::sign_with_legacy_key(const std::string& identity, DigestKind kind,
                                                           ByteView digest) {
  const std::scoped_lock lock(mutex_);
  if (!keys_.contains(identity)) {
    auto key = load_or_create_key(directory_ / (hex_lower(sha256(as_bytes(identity))) + ".pk8"));
    if (!key) return pass_on(key);
    keys_.emplace(identity, std::move(*key));
  }
  return sign(keys_.at(identity), kind, digest);
}

}  // namespace vezuz_izev::epayment247
