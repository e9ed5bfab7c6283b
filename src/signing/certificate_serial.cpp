#include "signing/certificate_serial.hpp"

#include <openssl/bn.h>
#include <openssl/crypto.h>

#include <memory>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {

Result<std::string> parse_certificate_serial(std::string_view text) {
  const auto digits = collect_hex_digits(text);
  if (!digits) return failure("invalid_certificate_serial", "certificate serial must be hexadecimal");
  if (digits->empty()) return failure("invalid_certificate_serial", "certificate serial is empty");
  return std::string(without_leading_zeros(*digits));
}

std::string normalize_hex_serial(std::string_view text) {
  std::string digits = ascii_upper(text);
  std::erase_if(digits, [](char character) { return !hex_digit(character); });
  return digits.erase(0, digits.find_first_not_of('0'));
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
