#pragma once

#include "foundation/certificate.hpp"

namespace vezuz_izev {

// Whether signatures are to be checked with it: an odd modulus of 512 to 4096 bits, and an odd exponent from
// 3 to 2^33.
bool is_usable_key(const RsaPublicKey& key);

}  // namespace vezuz_izev
