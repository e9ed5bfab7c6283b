#include "net/self_signed.hpp"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "foundation/crypto.hpp"
#include "net/tls.hpp"

namespace vezuz_izev {
namespace {

constexpr int SERIAL_SIZE = 20;

bool set_serial_from_key(X509* certificate, EVP_PKEY* key) {
  std::array<std::uint8_t, 65> point{};
  if (!EVP_PKEY_get_octet_string_param(key, OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size(), nullptr))
    return false;
  Sha256 serial = sha256(point);
  serial.front() &= 0x7F;
  const Openssl<BIGNUM> number(BN_bin2bn(serial.data(), SERIAL_SIZE, nullptr));
  return number && BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate));
}

bool fill_in(X509* certificate, EVP_PKEY* key, const std::string& name) {
  X509_NAME* const subject = X509_get_subject_name(certificate);
  const Openssl<X509_EXTENSION> alternative_name(
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, ("DNS:" + name).c_str()));
  return X509_set_version(certificate, X509_VERSION_3) && set_serial_from_key(certificate, key) &&
         X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_UTF8, as_bytes(name).data(), -1, -1, 0) &&
         X509_set_issuer_name(certificate, subject) &&
         ASN1_TIME_set_string_X509(X509_getm_notBefore(certificate), "19750101000000Z") &&
         ASN1_TIME_set_string_X509(X509_getm_notAfter(certificate), "40960101000000Z") &&
         X509_set_pubkey(certificate, key) && alternative_name &&
         X509_add_ext(certificate, alternative_name.get(), -1) &&
         X509_sign(certificate, key, EVP_sha256()) > 0;
}

}  // namespace

Result<SelfSignedServer> make_self_signed_server(const std::string& name) {
  const Openssl<EVP_PKEY> key(EVP_EC_gen("P-256"));
  const Openssl<X509> certificate(X509_new());
  const Openssl<BIO> pem(BIO_new(BIO_s_secmem()));
  if (!key || !certificate || !pem || !fill_in(certificate.get(), key.get(), name) ||
      !PEM_write_bio_X509(pem.get(), certificate.get()) ||
      !PEM_write_bio_PrivateKey(pem.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr)) {
    const std::string reason = last_tls_reason();
    ERR_clear_error();
    return failure("tls_identity_invalid", reason);
  }

  char* text = nullptr;
  const auto length = static_cast<std::size_t>(BIO_get_mem_data(pem.get(), &text));
  auto identity = TlsIdentity::from_pem({text, length}, {text, length});
  if (!identity) return pass_on(identity);

  Bytes der(static_cast<std::size_t>(i2d_X509(certificate.get(), nullptr)));
  std::uint8_t* at = der.data();
  i2d_X509(certificate.get(), &at);
  return SelfSignedServer{std::move(*identity), std::move(der)};
}

}  // namespace vezuz_izev
