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

using Uuid = std::array<std::uint8_t, 16>;

Uuid random_uuid();                         // version 4
std::string format_uuid(const Uuid& uuid);  // 36 characters, lower case
std::string new_uuid();                     // format_uuid(random_uuid())

// 32 digits, hyphenated, in braces, or after "urn:uuid:"; either case.
std::optional<Uuid> parse_uuid(std::string_view text);

}  // namespace vezuz_izev
