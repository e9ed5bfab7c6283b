#pragma once

#include <openssl/x509v3.h>

#include <chrono>
#include <memory>
#include <optional>

#include "foundation/bytes.hpp"
#include "foundation/owned.hpp"

// OpenSSL's objects, held and read in our ways.
namespace vezuz_izev::verification {

// By one of the `d2i_` functions; none where anything follows the value.
template <auto free, class T>
Owned<T, free> decode(T* (*read)(T**, const unsigned char**, long), ByteView der) {
  const unsigned char* at = der.data();
  Owned<T, free> value(read(nullptr, &at, static_cast<long>(der.size())));
  if (at != der.data() + der.size()) value.reset();
  return value;
}

// By one of the `i2d_` functions.
template <class T>
Bytes encode(int (*write)(const T*, unsigned char**), const T* value) {
  Bytes der(static_cast<std::size_t>(std::max(write(value, nullptr), 0)));
  unsigned char* at = der.data();
  if (!der.empty()) write(value, &at);
  return der;
}

inline ByteView content_of(const ASN1_STRING* value) {
  return {ASN1_STRING_get0_data(value), static_cast<std::size_t>(ASN1_STRING_length(value))};
}

// None for a distribution point that has no name, or one relative to its issuer's.
inline GENERAL_NAMES* full_names(const DIST_POINT_NAME* point) {
  return point && point->type == 0 ? point->name.fullname : nullptr;
}

using UnixTime = std::chrono::sys_seconds;

std::optional<UnixTime> read_time(const ASN1_TIME* time);  // nothing for a missing or impossible one

// Both ends are included, and both must be there.
bool lies_between(UnixTime time, const ASN1_TIME* first, const ASN1_TIME* last);

// Of a whole certificate or revocation list. Nothing in it is read but its three parts, so that this costs
// little whatever a stranger has put there.
bool is_signed_with(EVP_PKEY* key, ByteView certificate_or_list);

// Why the last thing on this thread failed.
std::string openssl_reason();

}  // namespace vezuz_izev::verification
