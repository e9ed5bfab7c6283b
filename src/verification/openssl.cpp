#include "verification/openssl.hpp"

#include <openssl/err.h>

#include <ctime>

#include "foundation/der.hpp"

namespace vezuz_izev::verification {

std::optional<UnixTime> read_time(const ASN1_TIME* time) {
  std::tm calendar{};
  if (!time || ASN1_TIME_to_tm(time, &calendar) != 1) return std::nullopt;
  return UnixTime(std::chrono::seconds(::timegm(&calendar)));
}

bool lies_between(UnixTime time, const ASN1_TIME* first, const ASN1_TIME* last) {
  const auto from = read_time(first), until = read_time(last);
  return from && until && *from <= time && time <= *until;
}

bool is_signed_with(EVP_PKEY* key, ByteView certificate_or_list) {
  auto parts = der::take(certificate_or_list, der::SEQUENCE).value_or(ByteView());
  const auto content = der::take(parts), algorithm = der::take(parts), value = der::take(parts);
  if (!content || !algorithm || !value) return false;
  const auto signed_part = decode<ASN1_TYPE_free>(d2i_ASN1_TYPE, content->whole);
  const auto method = decode<X509_ALGOR_free>(d2i_X509_ALGOR, algorithm->whole);
  const auto signature = decode<ASN1_BIT_STRING_free>(d2i_ASN1_BIT_STRING, value->whole);
  return signed_part && method && signature &&
         ASN1_item_verify(ASN1_ITEM_rptr(ASN1_ANY), method.get(), signature.get(), signed_part.get(), key) ==
             1;
}

std::string openssl_reason() {
  const char* const reason = ERR_reason_error_string(ERR_peek_error());
  ERR_clear_error();
  return reason ? reason : "unexpected data";
}

}  // namespace vezuz_izev::verification
