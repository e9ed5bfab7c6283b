#include "document-signing/pdf_filters.hpp"

#include <zlib.h>

#include <algorithm>
#include <cstdlib>

namespace vezuz_izev {
namespace {

constexpr int BETWEEN_BLOCKS = 128;  // in z_stream::data_type

// The neighbour that is nearest to left + above - above_left.
int paeth(int left, int above, int above_left) {
  const int estimate = left + above - above_left;
  const int to_left = std::abs(estimate - left), to_above = std::abs(estimate - above),
            to_above_left = std::abs(estimate - above_left);
  if (to_left <= to_above && to_left <= to_above_left) return left;
  return to_above <= to_above_left ? above : above_left;
}

}  // namespace

std::optional<std::string> inflate_zlib(std::string_view data, std::size_t& allowance) {
  z_stream stream{};
  if (inflateInit(&stream) != Z_OK) throw std::bad_alloc();
  inflateValidate(&stream, 0);
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
  stream.avail_in = static_cast<uInt>(data.size());

  // A document can have a great many tiny streams, whose texts are kept.
  const std::size_t expected = 4 * data.size() + 16;
  std::string text;
  int state = Z_OK;
  uLong whole_blocks = 0;  // bytes of the text
  while (state == Z_OK && text.size() < allowance) {
    const std::size_t written = text.size();
    const std::size_t size = std::min(allowance, std::max(written * 2, expected));
    const auto unpack_more = [&](char* target, std::size_t /* the library may offer more than asked for */) {
      stream.next_out = reinterpret_cast<Bytef*>(target + written);
      stream.avail_out = static_cast<uInt>(size - written);
      do {
        state = inflate(&stream, Z_BLOCK);
        if (stream.data_type & BETWEEN_BLOCKS) whole_blocks = stream.total_out;
      } while (state == Z_OK && stream.avail_out > 0);
      return size - stream.avail_out;
    };
    text.resize_and_overwrite(size, unpack_more);
  }
  const bool only_the_end_is_missing = state == Z_BUF_ERROR && whole_blocks == text.size();
  inflateEnd(&stream);
  allowance -= text.size();
  if (state != Z_STREAM_END && !only_the_end_is_missing) return std::nullopt;
  return text;
}

bool undo_png_filters(std::string& text, std::size_t row_size, std::size_t pixel_size) {
  if (row_size == 0 || text.size() % (row_size + 1) != 0) return false;
  // In place, because no row moves behind its source.
  auto* const plain = reinterpret_cast<unsigned char*>(text.data());
  const std::size_t rows = text.size() / (row_size + 1);
  for (std::size_t row = 0; row < rows; ++row) {
    const unsigned char* const source = plain + row * (row_size + 1) + 1;
    const unsigned char filter = source[-1];
    unsigned char* const target = plain + row * row_size;
    const unsigned char* const upper = row > 0 ? target - row_size : nullptr;
    if (filter > 4) return false;
    for (std::size_t i = 0; i < row_size; ++i) {
      const int left = i >= pixel_size ? target[i - pixel_size] : 0;
      const int above = upper ? upper[i] : 0;
      const int above_left = upper && i >= pixel_size ? upper[i - pixel_size] : 0;
      const int predictions[] = {0, left, above, (left + above) / 2, paeth(left, above, above_left)};
      target[i] = static_cast<unsigned char>(source[i] + predictions[filter]);
    }
  }
  text.resize(rows * row_size);
  return true;
}

}  // namespace vezuz_izev
