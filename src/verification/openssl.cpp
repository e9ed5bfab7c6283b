#include "verification/openssl.hpp"

#include <openssl/err.h>

#include <ctime>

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

std::string openssl_reason() {
  const char* const reason = ERR_reason_error_string(ERR_peek_error());
  ERR_clear_error();
  return reason ? reason : "unexpected data";
}

}  // namespace vezuz_izev::verification
