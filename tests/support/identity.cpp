#include "tests/support/identity.hpp"

#include <openssl/bn.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include <map>
#include <mutex>
#include <stdexcept>

namespace vezuz_izev::testing {
namespace {

using Key = std::shared_ptr<EVP_PKEY>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

void require(bool success) {
  if (!success) throw std::runtime_error("could not make a test identity");
}

Key numbered_key(int number) {
  static std::mutex mutex;
  static std::map<int, Key> keys;
  std::lock_guard lock(mutex);
  Key& key = keys[number];
  if (!key) key = Key(EVP_RSA_gen(2048), EVP_PKEY_free);
  require(key != nullptr);
  return key;
}

Key issuer_key() {
  return numbered_key(-1);
}

void add_name(X509_NAME* name, const char* type, const std::string& value) {
  if (value.empty()) return;
  const auto* bytes = reinterpret_cast<const unsigned char*>(value.data());
  require(X509_NAME_add_entry_by_txt(name, type, MBSTRING_UTF8, bytes, static_cast<int>(value.size()), -1,
                                     0) == 1);
}

void add_extension(X509* certificate, int type, const char* value) {
  X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, type, value);
  require(extension != nullptr && X509_add_ext(certificate, extension, -1) == 1);
  X509_EXTENSION_free(extension);
}

Bytes private_operation(EVP_PKEY* key, int padding, const EVP_MD* digest_kind, ByteView input) {
  const KeyContext context(EVP_PKEY_CTX_new(key, nullptr), EVP_PKEY_CTX_free);
  require(context && EVP_PKEY_sign_init(context.get()) == 1);
  require(EVP_PKEY_CTX_set_rsa_padding(context.get(), padding) == 1);
  if (digest_kind != nullptr) require(EVP_PKEY_CTX_set_signature_md(context.get(), digest_kind) == 1);
  Bytes signature(static_cast<std::size_t>(EVP_PKEY_get_size(key)));
  std::size_t size = signature.size();
  require(EVP_PKEY_sign(context.get(), signature.data(), &size, input.data(), input.size()) == 1);
  signature.resize(size);
  return signature;
}

}  // namespace

Bytes Identity::sign(DigestKind kind, ByteView digest) const {
  return private_operation(key.get(), RSA_PKCS1_PADDING, kind == DigestKind::sha1 ? EVP_sha1() : EVP_sha256(),
                           digest);
}

Bytes Identity::sign_padded_block(ByteView block) const {
  return private_operation(key.get(), RSA_NO_PADDING, nullptr, block);
}

Identity make_identity(const IdentityOptions& options, int key_number) {
  const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
  X509_set_version(certificate.get(), X509_VERSION_3);

  BIGNUM* serial = nullptr;
  require(BN_hex2bn(&serial, options.serial_hex.c_str()) > 0);
  BN_to_ASN1_INTEGER(serial, X509_get_serialNumber(certificate.get()));
  BN_free(serial);

  X509_gmtime_adj(X509_getm_notBefore(certificate.get()), options.valid_from.count());
  X509_gmtime_adj(X509_getm_notAfter(certificate.get()), options.valid_until.count());

  X509_NAME* issuer = X509_get_issuer_name(certificate.get());
  add_name(issuer, "C", "VN");
  add_name(issuer, "O", options.issuer_name);
  add_name(issuer, "CN", options.issuer_name);
  X509_NAME* subject = X509_get_subject_name(certificate.get());
  add_name(subject, "C", "VN");
  add_name(subject, "O", options.organisation);
  add_name(subject, "CN", options.common_name);
  if (!options.tax_code.empty()) add_name(subject, "UID", "MST:" + options.tax_code);

  add_extension(certificate.get(), NID_key_usage, "critical,digitalSignature,nonRepudiation");

  const Key key = numbered_key(key_number);
  X509_set_pubkey(certificate.get(), key.get());
  require(X509_sign(certificate.get(), issuer_key().get(), EVP_sha256()) > 0);

  unsigned char* der = nullptr;
  const int length = i2d_X509(certificate.get(), &der);
  require(length > 0);
  const auto parsed = Certificate::parse({der, static_cast<std::size_t>(length)});
  OPENSSL_free(der);
  require(parsed.has_value());
  return {*parsed, key};
}

}  // namespace vezuz_izev::testing
