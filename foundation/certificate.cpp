#include "foundation/certificate.hpp"

#include <openssl/asn1.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "foundation/crypto.hpp"
#include "foundation/der.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev {

struct Certificate::Contents {
  Bytes der;
  ByteView serial, issuer, not_before, not_after, subject, public_key,
      signature_algorithm;  // whole values in `der`
  DistinguishedName issuer_name, subject_name;
  std::shared_ptr<EVP_PKEY> key;  // none when OpenSSL does not know its kind

  bool read_fields();
};

namespace {

constexpr std::size_t LONGEST_SERIAL = 1024;  // bytes; authorities keep to some twenty

// Takes a whole value that must have this tag.
bool take(ByteView& bytes, std::uint8_t tag, ByteView& value) {
  const auto taken = der::take(bytes);
  if (taken) value = taken->whole;
  return taken && taken->tag == tag;
}

bool take_time(ByteView& bytes, ByteView& value) {
  const bool is_short = !bytes.empty() && bytes[0] == der::UTC_TIME;
  return take(bytes, is_short ? der::UTC_TIME : der::GENERALIZED_TIME, value);
}

std::optional<UtcTime> read_time(ByteView der) {
  const unsigned char* at = der.data();
  const std::unique_ptr<ASN1_TIME, decltype(&ASN1_TIME_free)> time(
      d2i_ASN1_TIME(nullptr, &at, static_cast<long>(der.size())), ASN1_TIME_free);
  std::tm calendar{};
  if (!time || ASN1_TIME_to_tm(time.get(), &calendar) != 1) return std::nullopt;
  using namespace std::chrono;
  const year_month_day date{year(calendar.tm_year + 1900), month(static_cast<unsigned>(calendar.tm_mon + 1)),
                            day(static_cast<unsigned>(calendar.tm_mday))};
  return sys_days(date) + hours(calendar.tm_hour) + minutes(calendar.tm_min) + seconds(calendar.tm_sec);
}

Bytes key_number(const EVP_PKEY& key, const char* name) {
  BIGNUM* found = nullptr;
  if (EVP_PKEY_get_bn_param(&key, name, &found) != 1) return {};
  const std::unique_ptr<BIGNUM, decltype(&BN_free)> number(found, BN_free);
  Bytes bytes(static_cast<std::size_t>(BN_num_bytes(found)));
  BN_bn2bin(found, bytes.data());
  return bytes;
}

}  // namespace

bool Certificate::Contents::read_fields() {
  ByteView rest = der, ignored;
  auto certificate = der::take(rest, der::SEQUENCE);
  auto fields = certificate ? der::take(*certificate, der::SEQUENCE) : std::nullopt;
  const bool is_signed = fields && take(*certificate, der::SEQUENCE, signature_algorithm) &&
                         take(*certificate, der::BIT_STRING, ignored) && certificate->empty() && rest.empty();
  if (!is_signed) return false;

  der::take(*fields, der::CONTEXT);  // the version, which the oldest do not tell
  ByteView validity;
  if (!take(*fields, der::INTEGER, serial) || !take(*fields, der::SEQUENCE, ignored) ||
      !take(*fields, der::SEQUENCE, issuer) || !take(*fields, der::SEQUENCE, validity) ||
      !take(*fields, der::SEQUENCE, subject) || !take(*fields, der::SEQUENCE, public_key))
    return false;
  auto times = der::take(validity, der::SEQUENCE);
  auto issued_by = parse_name(issuer), issued_to = parse_name(subject);
  if (!take_time(*times, not_before) || !take_time(*times, not_after) || !issued_by || !issued_to ||
      serial.size() > LONGEST_SERIAL)
    return false;
  issuer_name = std::move(*issued_by);
  subject_name = std::move(*issued_to);

  const unsigned char* at = public_key.data();
  key = {d2i_PUBKEY(nullptr, &at, static_cast<long>(public_key.size())), EVP_PKEY_free};
  return true;
}

std::optional<Certificate> Certificate::parse(ByteView der) {
  auto contents = std::make_shared<Contents>();
  contents->der = copy_bytes(der);
  if (!contents->read_fields()) return std::nullopt;
  Certificate certificate;
  certificate.contents_ = std::move(contents);
  return certificate;
}

const Bytes& Certificate::der() const {
  return contents_->der;
}

const DistinguishedName& Certificate::subject_name() const {
  return contents_->subject_name;
}
const DistinguishedName& Certificate::issuer_name() const {
  return contents_->issuer_name;
}

std::string Certificate::subject() const {
  return name_text(contents_->subject_name);
}
std::string Certificate::issuer() const {
  return name_text(contents_->issuer_name);
}
std::optional<std::string> Certificate::subject_common_name() const {
  return first_text(contents_->subject_name, COMMON_NAME_TYPE);
}
std::optional<std::string> Certificate::issuer_common_name() const {
  return first_text(contents_->issuer_name, COMMON_NAME_TYPE);
}

std::string Certificate::serial() const {
  ByteView serial = contents_->serial;
  return hex_upper(*der::take(serial, der::INTEGER));
}
std::string Certificate::sha256_fingerprint() const {
  return hex_upper(sha256(contents_->der));
}

std::string Certificate::signature_algorithm() const {
  ByteView algorithm = contents_->signature_algorithm;
  algorithm = *der::take(algorithm, der::SEQUENCE);
  const auto identifier = der::take(algorithm, der::OBJECT_IDENTIFIER);
  return identifier ? der::dotted(*identifier) : "";
}

std::optional<UtcTime> Certificate::not_before() const {
  return read_time(contents_->not_before);
}
std::optional<UtcTime> Certificate::not_after() const {
  return read_time(contents_->not_after);
}

ByteView Certificate::subject_der() const {
  return contents_->subject;
}
ByteView Certificate::issuer_der() const {
  return contents_->issuer;
}
ByteView Certificate::serial_der() const {
  return contents_->serial;
}
ByteView Certificate::public_key_der() const {
  return contents_->public_key;
}

bool Certificate::has_readable_key() const {
  return contents_->key != nullptr;
}

std::size_t Certificate::rsa_modulus_size() const {
  const EVP_PKEY* key = contents_->key.get();
  if (key == nullptr || EVP_PKEY_get_base_id(key) != EVP_PKEY_RSA) return 0;
  return static_cast<std::size_t>(EVP_PKEY_get_size(key));
}

std::optional<RsaPublicKey> Certificate::rsa_public_key() const {
  if (rsa_modulus_size() == 0) return std::nullopt;
  return RsaPublicKey{key_number(*contents_->key, OSSL_PKEY_PARAM_RSA_N),
                      key_number(*contents_->key, OSSL_PKEY_PARAM_RSA_E)};
}

bool Certificate::verifies(DigestKind kind, ByteView digest, ByteView signature) const {
  if (rsa_modulus_size() == 0) return false;
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
      EVP_PKEY_CTX_new(contents_->key.get(), nullptr), EVP_PKEY_CTX_free);
  return context && EVP_PKEY_verify_init(context.get()) == 1 &&
         EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) == 1 &&
         EVP_PKEY_CTX_set_signature_md(context.get(), kind == DigestKind::sha1 ? EVP_sha1() : EVP_sha256()) ==
             1 &&
         EVP_PKEY_verify(context.get(), signature.data(), signature.size(), digest.data(), digest.size()) ==
             1;
}

}  // namespace vezuz_izev
