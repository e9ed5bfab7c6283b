#include "signing/certificate_serial.hpp"

#include <openssl/bn.h>
#include <openssl/crypto.h>

#include <memory>

#include "foundation/encoding.hpp"

namespace vezuz_izev {

Result<std::string> parse_certificate_serial(std::string_view text) {
  const auto digits = collect_hex_digits(text);
  if (!digits) return failure("invalid_certificate_serial", "certificate serial must be hexadecimal");
  if (digits->empty()) return failure("invalid_certificate_serial", "certificate serial is empty");
  return std::string(without_leading_zeros(*digits));
}

std::optional<std::string> decimal_certificate_serial(std::string_view serial) {
  const auto hexadecimal = parse_certificate_serial(serial);
  if (!hexadecimal) return std::nullopt;

  BIGNUM* parsed = nullptr;
  BN_hex2bn(&parsed, hexadecimal->c_str());
  const std::unique_ptr<BIGNUM, decltype(&BN_free)> number(parsed, BN_free);
  const std::unique_ptr<char, void (*)(char*)> digits(BN_bn2dec(number.get()),
                                                      [](char* text) { OPENSSL_free(text); });
  if (!digits) return std::nullopt;
  return std::string(digits.get());
}

}  // namespace vezuz_izev
