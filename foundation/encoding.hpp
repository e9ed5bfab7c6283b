#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/bytes.hpp"

namespace vezuz_izev {

// The decoders take canonical text only: no white space, the padding that the alphabet asks for, no left-over
// bits.
std::string base64(ByteView bytes);
std::optional<Bytes> decode_base64(std::string_view text);

std::string base64url(ByteView bytes);  // without padding
std::optional<Bytes> decode_base64url(std::string_view text);

std::string hex_upper(ByteView bytes);
std::string hex_lower(ByteView bytes);
std::optional<Bytes> decode_hex(std::string_view text);  // either case, an even number of digits
std::optional<int> hex_digit(char digit);                // its value

// The digits of a fingerprint or serial number as people write it, in upper case: without "0x", white space
// around, spaces, '-' and ':'. Nothing when anything else stands there.
std::optional<std::string> collect_hex_digits(std::string_view text);

std::string_view without_leading_zeros(std::string_view digits);  // "0" for zero

using Uuid = std::array<std::uint8_t, 16>;

Uuid random_uuid();                         // version 4
std::string format_uuid(const Uuid& uuid);  // 36 characters, lower case
std::string new_uuid();                     // format_uuid(random_uuid())

// 32 digits, hyphenated, in braces, or after "urn:uuid:"; either case.
std::optional<Uuid> parse_uuid(std::string_view text);

}  // namespace vezuz_izev
