#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vezuz_izev {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

inline ByteView as_bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

inline std::string_view as_text(ByteView bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

inline Bytes copy_bytes(ByteView bytes) {
  return {bytes.begin(), bytes.end()};
}

inline void append_bytes(Bytes& target, ByteView bytes) {
  target.insert(target.end(), bytes.begin(), bytes.end());
}

inline Bytes joined(std::initializer_list<ByteView> parts) {
  Bytes whole;
  std::size_t size = 0;
  for (const ByteView part : parts) size += part.size();
  whole.reserve(size);
  for (const ByteView part : parts) append_bytes(whole, part);
  return whole;
}

}  // namespace vezuz_izev
