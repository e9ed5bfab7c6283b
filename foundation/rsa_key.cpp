#include "foundation/rsa_key.hpp"

namespace vezuz_izev {

bool is_usable_key(const RsaPublicKey& key) {
  constexpr std::size_t SHORTEST_MODULUS = 512 / 8, LONGEST_MODULUS = 4096 / 8;
  constexpr std::uint64_t EXPONENT_LIMIT = 1ULL << 33;

  std::uint64_t exponent = 0;
  if (key.exponent.size() > sizeof exponent) return false;
  for (const std::uint8_t byte : key.exponent) exponent = exponent << 8 | byte;
  return key.modulus.size() >= SHORTEST_MODULUS && key.modulus.size() <= LONGEST_MODULUS &&
         key.modulus.back() % 2 == 1 && exponent % 2 == 1 && exponent >= 3 && exponent < EXPONENT_LIMIT;
}

}  // namespace vezuz_izev
