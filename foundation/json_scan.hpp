#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

namespace vezuz_izev {

// How many bytes of `text` may stand in a JSON string as they are: up to a quote, a backslash or a control
// character. Documents travel as texts of many megabytes, so eight bytes are looked at in one step.
inline std::size_t plain_json_run(std::string_view text, char quote = '"') {
  constexpr std::uint64_t ONES = 0x0101010101010101, HIGH_BITS = 0x8080808080808080;
  const auto has_zero = [](std::uint64_t word) { return (word - ONES) & ~word & HIGH_BITS; };
  const std::uint64_t quotes = ONES * static_cast<unsigned char>(quote), backslashes = ONES * '\\';
  std::size_t size = 0;
  for (std::uint64_t word; size + sizeof word <= text.size(); size += sizeof word) {
    std::memcpy(&word, text.data() + size, sizeof word);
    const std::uint64_t controls = (word - ONES * 0x20) & ~word & HIGH_BITS;
    if (has_zero(word ^ quotes) | has_zero(word ^ backslashes) | controls) break;
  }
  while (size < text.size() && text[size] != quote && text[size] != '\\' &&
         static_cast<unsigned char>(text[size]) >= 0x20)
    ++size;
  return size;
}

}  // namespace vezuz_izev
