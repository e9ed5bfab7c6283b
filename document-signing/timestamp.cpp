#include "document-signing/timestamp.hpp"

#include <fmt/format.h>
#include <openssl/cms.h>
#include <openssl/ts.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <memory>

#include "foundation/crypto.hpp"
#include "foundation/der.hpp"
#include "foundation/text.hpp"
#include "foundation/url.hpp"

namespace vezuz_izev {
namespace {

constexpr int DEFAULT_TIMEOUT = 15, LONGEST_TIMEOUT = 120;  // seconds
constexpr std::string_view SHA_256 = "2.16.840.1.101.3.4.2.1";
constexpr unsigned OK = 200;

using Nonce = std::array<std::uint8_t, 8>;
using Response = std::unique_ptr<TS_RESP, decltype(&TS_RESP_free)>;
using Token = std::unique_ptr<CMS_ContentInfo, decltype(&CMS_ContentInfo_free)>;

std::unexpected<ServiceError> refused(std::string message) {
  return failure("invalid_tsa_configuration", std::move(message));
}

std::unexpected<ServiceError> failed(std::string_view reason) {
  return failure("timestamp_failed", fmt::format("the time-stamp authority gave no timestamp: {}", reason));
}

std::string_view variable(const char* name) {
  const char* const value = std::getenv(name);
  return value == nullptr ? std::string_view() : value;
}

Result<std::chrono::seconds> timeout_setting() {
  const std::string_view text = trim(variable("VEZUZ_IZEV_TSA_TIMEOUT_SECONDS"));
  int seconds = DEFAULT_TIMEOUT;
  const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), seconds);
  const bool is_number = text.empty() || (error == std::errc() && stop == text.data() + text.size());
  if (!is_number || seconds < 1 || seconds > LONGEST_TIMEOUT)
    return refused(
        fmt::format("VEZUZ_IZEV_TSA_TIMEOUT_SECONDS must be a number from 1 to {}", LONGEST_TIMEOUT));
  return std::chrono::seconds(seconds);
}

Bytes algorithm() {
  return der::sequence({der::object_identifier(SHA_256), der::null()});
}

Bytes query(const Sha256& imprint, const Nonce& nonce) {
  const Bytes message_imprint = der::sequence({algorithm(), der::octet_string(imprint)});
  const Bytes wants_certificate = der::boolean(true);
  return der::sequence({der::integer(1), message_imprint, der::unsigned_integer(nonce), wants_certificate});
}

template <class T>
Bytes encoded(const T* value, int (*encode)(const T*, unsigned char**)) {
  unsigned char* start = nullptr;
  const int size = value == nullptr ? 0 : encode(value, &start);
  Bytes bytes(start, start + std::max(size, 0));
  OPENSSL_free(start);
  return bytes;
}

bool is_about(TS_TST_INFO* info, const Sha256& imprint, const Nonce& nonce) {
  TS_MSG_IMPRINT* const stamped = TS_TST_INFO_get_msg_imprint(info);
  const ASN1_OCTET_STRING* const digest = TS_MSG_IMPRINT_get_msg(stamped);
  const ByteView stamped_digest(ASN1_STRING_get0_data(digest),
                                static_cast<std::size_t>(ASN1_STRING_length(digest)));
  return OBJ_obj2nid(TS_MSG_IMPRINT_get_algo(stamped)->algorithm) == NID_sha256 &&
         std::ranges::equal(stamped_digest, imprint) &&
         encoded(TS_TST_INFO_get_nonce(info), i2d_ASN1_INTEGER) == der::unsigned_integer(nonce);
}

// Whether the authority's certificate is trusted is for those to say who verify the document; here the token
// has to be whole and made with a certificate for timestamps.
bool is_signed_by_an_authority(ByteView token) {
  const unsigned char* at = token.data();
  const Token structure(d2i_CMS_ContentInfo(nullptr, &at, static_cast<long>(token.size())),
                        CMS_ContentInfo_free);
  if (!structure ||
      CMS_verify(structure.get(), nullptr, nullptr, nullptr, nullptr, CMS_NO_SIGNER_CERT_VERIFY) != 1)
    return false;
  const std::unique_ptr<STACK_OF(X509), void (*)(STACK_OF(X509)*)> signers(
      CMS_get0_signers(structure.get()), [](STACK_OF(X509) * stack) { sk_X509_free(stack); });
  return sk_X509_num(signers.get()) == 1 &&
         X509_check_purpose(sk_X509_value(signers.get(), 0), X509_PURPOSE_TIMESTAMP_SIGN, 0) == 1;
}

}  // namespace

bool timestamp_server_is_configured() {
  const std::string_view address = variable("VEZUZ_IZEV_TSA_URL");
  return is_utf8(address) && !trim(address).empty();
}

Result<TimestampSettings> timestamp_settings_from_environment() {
  const std::string_view address = trim(variable("VEZUZ_IZEV_TSA_URL"));
  if (address.empty())
    return failure("timestamp_not_configured",
                   "RFC 3161 timestamping was selected but VEZUZ_IZEV_TSA_URL is not configured");
  const auto url = parse_url(address);
  const bool is_safe =
      url && (url->scheme == "https" || (url->scheme == "http" && url->leads_to_this_machine()));
  if (!is_safe)
    return refused("VEZUZ_IZEV_TSA_URL must be an https address, or an http address of this machine");
  if (url->has_credentials)
    return refused("VEZUZ_IZEV_TSA_URL must not hold a password; set VEZUZ_IZEV_TSA_USERNAME and _PASSWORD");

  const std::string_view username = variable("VEZUZ_IZEV_TSA_USERNAME"),
                         password = variable("VEZUZ_IZEV_TSA_PASSWORD");
  if (username.contains(':')) return refused("VEZUZ_IZEV_TSA_USERNAME must not contain a colon");
  if (username.empty() && !password.empty())
    return refused("VEZUZ_IZEV_TSA_PASSWORD needs VEZUZ_IZEV_TSA_USERNAME");

  const auto timeout = timeout_setting();
  if (!timeout) return pass_on(timeout);
  return TimestampSettings{url->text(), *timeout, std::string(username), SecretText::copy_of(password)};
}

Result<Bytes> request_timestamp(const TimestampAuthority& authority, ByteView signature) {
  const Sha256 imprint = sha256(signature);
  Nonce nonce;
  random_bytes(nonce);
  const Bytes body = query(imprint, nonce);
  const Result<TimestampReply> reply = authority.transport({authority.settings, body});
  if (!reply) return failed(reply.error().message);
  if (reply->status != OK) return failed(fmt::format("HTTP status {}", reply->status));

  const unsigned char* at = reply->body.data();
  const Response response(d2i_TS_RESP(nullptr, &at, static_cast<long>(reply->body.size())), TS_RESP_free);
  if (!response) return failed("its answer is unreadable");
  TS_TST_INFO* const info = TS_RESP_get_tst_info(response.get());
  if (info == nullptr) return failed("it refused the request");
  if (!is_about(info, imprint, nonce)) return failed("its answer belongs to another request");
  Bytes token = encoded<PKCS7>(TS_RESP_get_token(response.get()), i2d_PKCS7);
  if (!is_signed_by_an_authority(token)) return failed("its signature is not valid");
  return token;
}

}  // namespace vezuz_izev
