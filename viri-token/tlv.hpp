#pragma once

#include <initializer_list>
#include <optional>

#include "foundation/bytes.hpp"

// Tag, length, value: how cards write everything. One-byte tags and definite lengths only.
namespace vezuz_izev {

struct Tlv {
  std::uint8_t tag;
  ByteView value;
  ByteView whole;
};

// Takes the first element off the bytes. Nothing, with the bytes unchanged, when they do not hold a whole
// one.
std::optional<Tlv> take_tlv(ByteView& bytes);

// The element's whole size as its first bytes tell it, also when the rest is not there yet.
std::optional<std::size_t> tlv_size(ByteView beginning);

Bytes tlv(std::uint8_t tag, ByteView value);

Bytes joined(std::initializer_list<ByteView> parts);

}  // namespace vezuz_izev
