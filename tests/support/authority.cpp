#include "tests/support/authority.hpp"

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <source_location>
#include <stdexcept>

#include "foundation/der.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev::testing {
namespace {

void require(bool success, std::source_location place = std::source_location::current()) {
  if (!success)
    throw std::runtime_error("could not issue a certificate, line " + std::to_string(place.line()));
}

// Written by hand, here and below: OpenSSL would not make the odd names that real certificates have.
Bytes name_of(const Profile& profile) {
  const auto relative_name = [](const char* type, std::uint8_t tag, std::string_view text) {
    return der::set_of({der::sequence({der::object_identifier(type), der::value(tag, {as_bytes(text)})})});
  };
  return der::sequence({relative_name("2.5.4.6", V_ASN1_PRINTABLESTRING, "VN"),
                        relative_name("2.5.4.3", profile.name_tag, profile.name)});
}

template <class T>
Bytes encoded(int (*write)(const T*, unsigned char**), const T* value) {
  unsigned char* der = nullptr;
  const int size = write(value, &der);
  require(size > 0);
  Bytes copy(der, der + size);
  OPENSSL_free(der);
  return copy;
}

Bytes extensions_of(const Profile& profile) {
  const std::unique_ptr<CONF, decltype(&NCONF_free)> no_sections(NCONF_new(nullptr), NCONF_free);
  X509V3_CTX context{};
  X509V3_set_nconf(&context, no_sections.get());
  Bytes all;
  for (const std::string& line : profile.extensions) {
    const std::size_t equals = line.find('=');
    const std::unique_ptr<X509_EXTENSION, decltype(&X509_EXTENSION_free)> extension(
        X509V3_EXT_nconf(no_sections.get(), &context, line.substr(0, equals).c_str(), &line[equals + 1]),
        X509_EXTENSION_free);
    require(extension != nullptr);
    append_bytes(all, encoded<X509_EXTENSION>(i2d_X509_EXTENSION, extension.get()));
  }
  return all.empty() ? all : der::explicit_tag(3, {der::sequence({all})});
}

Bytes signature_algorithm(const EVP_PKEY* key, const std::string& digest) {
  int algorithm = 0;
  require(OBJ_find_sigid_by_algs(&algorithm, OBJ_sn2nid(digest.c_str()), EVP_PKEY_get_base_id(key)) == 1);
  return der::sequence({encoded<ASN1_OBJECT>(i2d_ASN1_OBJECT, OBJ_nid2obj(algorithm))});
}

Bytes signature(EVP_PKEY* key, const std::string& digest, ByteView message) {
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  Bytes value(static_cast<std::size_t>(EVP_PKEY_get_size(key)));
  std::size_t size = value.size();
  require(EVP_DigestSignInit(context.get(), nullptr, EVP_get_digestbyname(digest.c_str()), nullptr, key) ==
          1);
  require(EVP_DigestSign(context.get(), value.data(), &size, message.data(), message.size()) == 1);
  return der::value(der::BIT_STRING, {Bytes{0}, ByteView(value).first(size)});
}

Issued make(const Profile& profile, const Issued* issuer) {
  static int next_serial = 1000;
  Issued made{.subject = name_of(profile),
              .serial_hex = profile.serial_hex.empty() ? std::to_string(next_serial++) : profile.serial_hex,
              .key = profile.key ? profile.key : PrivateKey(EVP_EC_gen("P-256"), EVP_PKEY_free)};
  if (!issuer) issuer = &made;
  const Bytes algorithm = signature_algorithm(issuer->key.get(), profile.digest);
  const Bytes fields =
      der::sequence({der::explicit_tag(0, {der::integer(2)}),
                     der::unsigned_integer(decode_hex(made.serial_hex).value()), algorithm, issuer->subject,
                     der::sequence({der::value(der::GENERALIZED_TIME, {as_bytes(profile.valid_from)}),
                                    der::value(der::GENERALIZED_TIME, {as_bytes(profile.valid_until)})}),
                     made.subject, encoded<EVP_PKEY>(i2d_PUBKEY, made.key.get()), extensions_of(profile)});
  made.der = der::sequence({fields, algorithm, signature(issuer->key.get(), profile.digest, fields)});
  return made;
}

std::string pem_section(const std::string& label, ByteView content) {
  const std::string digits = base64(content);
  std::string text = "-----BEGIN " + label + "-----\n";
  for (std::size_t at = 0; at < digits.size(); at += 64) text += digits.substr(at, 64) + '\n';
  return text + "-----END " + label + "-----\n";
}

}  // namespace

PrivateKey rsa_key(unsigned bits) {
  return {EVP_RSA_gen(bits), EVP_PKEY_free};
}

Profile authority(std::string name, std::vector<std::string> more_extensions) {
  more_extensions.emplace_back("basicConstraints=critical,CA:TRUE");
  return {std::move(name), std::move(more_extensions)};
}

Issued Issued::root(const Profile& profile) {
  return make(profile, nullptr);
}

Issued Issued::issue(const Profile& profile) const {
  return make(profile, this);
}

std::string Issued::base64() const {
  return vezuz_izev::base64(der);
}

std::string Issued::pem() const {
  return pem_section("CERTIFICATE", der);
}

std::string Issued::key_pem() const {
  const bool is_rsa = EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA;
  return pem_section(is_rsa ? "RSA PRIVATE KEY" : "EC PRIVATE KEY",
                     encoded<EVP_PKEY>(i2d_PrivateKey, key.get()));
}

}  // namespace vezuz_izev::testing
