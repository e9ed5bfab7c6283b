#include "foundation/certificate.hpp"

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev {
namespace {

std::string utf8_value(const ASN1_STRING* value) {
  unsigned char* text = nullptr;
  const int length = ASN1_STRING_to_UTF8(&text, value);
  if (length < 0)
    return hex_lower({ASN1_STRING_get0_data(value), static_cast<std::size_t>(ASN1_STRING_length(value))});
  std::string result(reinterpret_cast<char*>(text), static_cast<std::size_t>(length));
  OPENSSL_free(text);
  return result;
}

std::string attribute_name(const ASN1_OBJECT* type) {
  const int known = OBJ_obj2nid(type);
  if (known != NID_undef) return OBJ_nid2sn(known);
  char dotted[128];
  OBJ_obj2txt(dotted, sizeof dotted, type, 1);
  return std::string("OID(") + dotted + ")";
}

std::string name_text(const X509_NAME* name) {
  std::string text;
  int previous_set = -1;
  for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
    const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
    const int set = X509_NAME_ENTRY_set(entry);
    if (i > 0) text += set == previous_set ? " + " : ", ";
    previous_set = set;
    text +=
        attribute_name(X509_NAME_ENTRY_get_object(entry)) + '=' + utf8_value(X509_NAME_ENTRY_get_data(entry));
  }
  return text;
}

std::optional<std::string> common_name(const X509_NAME* name) {
  const int index = X509_NAME_get_index_by_NID(name, NID_commonName, -1);
  if (index < 0) return std::nullopt;
  return utf8_value(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, index)));
}

std::optional<UtcTime> read_time(const ASN1_TIME* time) {
  std::tm calendar{};
  if (time == nullptr || ASN1_TIME_to_tm(time, &calendar) != 1) return std::nullopt;
  using namespace std::chrono;
  const year_month_day date{year(calendar.tm_year + 1900), month(static_cast<unsigned>(calendar.tm_mon + 1)),
                            day(static_cast<unsigned>(calendar.tm_mday))};
  return time_point_cast<nanoseconds>(sys_days(date) + hours(calendar.tm_hour) + minutes(calendar.tm_min) +
                                      seconds(calendar.tm_sec));
}

template <class T>
Bytes encoded(const T* value, int (*encode)(const T*, unsigned char**)) {
  const int length = encode(value, nullptr);
  if (length <= 0) return {};
  Bytes bytes(static_cast<std::size_t>(length));
  unsigned char* end = bytes.data();
  encode(value, &end);
  return bytes;
}

}  // namespace

std::optional<Certificate> Certificate::parse(ByteView der) {
  const unsigned char* end = der.data();
  std::shared_ptr<X509> parsed(d2i_X509(nullptr, &end, static_cast<long>(der.size())), X509_free);
  if (!parsed || end != der.data() + der.size()) return std::nullopt;
  Certificate certificate;
  certificate.certificate_ = std::move(parsed);
  certificate.der_ = copy_bytes(der);
  return certificate;
}

std::string Certificate::subject() const {
  return name_text(X509_get_subject_name(openssl()));
}
std::string Certificate::issuer() const {
  return name_text(X509_get_issuer_name(openssl()));
}

std::optional<std::string> Certificate::subject_common_name() const {
  return common_name(X509_get_subject_name(openssl()));
}

std::optional<std::string> Certificate::issuer_common_name() const {
  return common_name(X509_get_issuer_name(openssl()));
}

std::string Certificate::serial() const {
  const Bytes der = serial_der();  // tag, one length byte (serials are short), content
  if (der.size() < 3 || der[1] >= 0x80) return {};
  return hex_upper(ByteView(der).subspan(2));
}

std::string Certificate::sha256_fingerprint() const {
  return hex_upper(sha256(der_));
}

std::optional<UtcTime> Certificate::not_before() const {
  return read_time(X509_get0_notBefore(openssl()));
}
std::optional<UtcTime> Certificate::not_after() const {
  return read_time(X509_get0_notAfter(openssl()));
}

Bytes Certificate::issuer_der() const {
  return encoded<X509_NAME>(X509_get_issuer_name(openssl()), i2d_X509_NAME);
}

Bytes Certificate::serial_der() const {
  return encoded<ASN1_INTEGER>(X509_get0_serialNumber(openssl()), i2d_ASN1_INTEGER);
}

Bytes Certificate::public_key_der() const {
  return encoded<X509_PUBKEY>(X509_get_X509_PUBKEY(openssl()), i2d_X509_PUBKEY);
}

std::size_t Certificate::rsa_modulus_size() const {
  EVP_PKEY* key = X509_get0_pubkey(openssl());
  if (key == nullptr || EVP_PKEY_get_base_id(key) != EVP_PKEY_RSA) return 0;
  return static_cast<std::size_t>(EVP_PKEY_get_size(key));
}

bool Certificate::verifies(DigestKind kind, ByteView digest, ByteView signature) const {
  EVP_PKEY* key = X509_get0_pubkey(openssl());
  if (rsa_modulus_size() == 0) return false;
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(EVP_PKEY_CTX_new(key, nullptr),
                                                                            EVP_PKEY_CTX_free);
  return context && EVP_PKEY_verify_init(context.get()) == 1 &&
         EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) == 1 &&
         EVP_PKEY_CTX_set_signature_md(context.get(), kind == DigestKind::sha1 ? EVP_sha1() : EVP_sha256()) ==
             1 &&
         EVP_PKEY_verify(context.get(), signature.data(), signature.size(), digest.data(), digest.size()) ==
             1;
}

}  // namespace vezuz_izev
