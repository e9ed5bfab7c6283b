#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

#include "foundation/json.hpp"

namespace vezuz_izev {

// How many bytes of `text` may stand in a JSON string as they are: up to a quote, a backslash or a control
// character. Documents travel as texts of many megabytes, so a whole block is looked at in one step.
inline std::size_t plain_json_run(std::string_view text, char quote = '"') {
  using Block [[gnu::vector_size(16)]] = std::uint8_t;
  using Halves [[gnu::vector_size(16)]] = std::uint64_t;
  const auto is_plain = [quote](const Block& bytes) {
    const auto found = reinterpret_cast<Halves>((bytes == static_cast<std::uint8_t>(quote)) |
                                                (bytes == '\\') | (bytes < 0x20));
    return (found[0] | found[1]) == 0;
  };
  std::size_t size = 0;
  for (Block bytes; size + sizeof bytes <= text.size(); size += sizeof bytes) {
    std::memcpy(&bytes, text.data() + size, sizeof bytes);
    if (!is_plain(bytes)) break;
  }
  while (size < text.size() && text[size] != quote && text[size] != '\\' &&
         static_cast<unsigned char>(text[size]) >= 0x20)
    ++size;
  return size;
}

}  // namespace vezuz_izev
