#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vezuz_izev {

// The decompressed zlib data; nothing where it is damaged or longer than `allowance`, which shrinks by what
// was unpacked in either case. The checksum at the end does not count: some producers write a wrong one or
// none, or flush the data and never end it.
std::optional<std::string> inflate_zlib(std::string_view data, std::size_t& allowance);

// Undoes the PNG filters, which stand as one byte before each row. False when the text has no such rows.
bool undo_png_filters(std::string& text, std::size_t row_size, std::size_t pixel_size);

}  // namespace vezuz_izev
