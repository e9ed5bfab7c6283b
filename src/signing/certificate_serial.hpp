#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "foundation/result.hpp"

// Certificate serials as websites write them.
namespace vezuz_izev {

// Upper-case hexadecimal without separators and leading zeros. "0x", spaces, "-" and ":" are allowed in the
// text.
Result<std::string> parse_certificate_serial(std::string_view text);

// For comparing where nothing is refused: the hexadecimal digits alone, in upper case and without leading
// zeros. Empty when none are left.
std::string normalize_hex_serial(std::string_view text);

// The decimal digits of a hexadecimal serial; nothing where it cannot be read.
std::optional<std::string> decimal_certificate_serial(std::string_view serial);

}  // namespace vezuz_izev
