#include "signing/certificate_serial.hpp"

#include <openssl/bn.h>
#include <openssl/crypto.h>

#include <memory>

#include "foundation/text.hpp"

namespace vezuz_izev {

Result<std::string> parse_certificate_serial(std::string_view text) {
  text = trim(text);
  if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);

  std::string digits;
  for (const char character : ascii_upper(text)) {
    if (character == ' ' || character == '-' || character == ':') continue;
    const bool is_digit = (character >= '0' && character <= '9') || (character >= 'A' && character <= 'F');
    if (!is_digit) return failure("invalid_certificate_serial", "certificate serial must be hexadecimal");
    digits.push_back(character);
  }
  if (digits.empty()) return failure("invalid_certificate_serial", "certificate serial is empty");
  const std::size_t first = digits.find_first_not_of('0');
  return first == std::string::npos ? "0" : digits.substr(first);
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
