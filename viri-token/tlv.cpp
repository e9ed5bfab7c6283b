#include "viri-token/tlv.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t MOST_LENGTH_BYTES = 3;

struct Header {
  std::size_t size;
  std::size_t value_size;
};

std::optional<Header> read_header(ByteView bytes) {
  if (bytes.size() < 2) return std::nullopt;
  const bool tag_goes_on = (bytes[0] & 0x1F) == 0x1F;
  if (tag_goes_on) return std::nullopt;
  if (bytes[1] < 0x80) return Header{2, bytes[1]};

  const std::size_t length_bytes = bytes[1] & 0x7F;
  if (length_bytes == 0 || length_bytes > MOST_LENGTH_BYTES || bytes.size() < 2 + length_bytes)
    return std::nullopt;
  std::size_t value_size = 0;
  for (const std::uint8_t byte : bytes.subspan(2, length_bytes)) value_size = value_size << 8 | byte;
  return Header{2 + length_bytes, value_size};
}

}  // namespace

std::optional<Tlv> take_tlv(ByteView& bytes) {
  const auto header = read_header(bytes);
  if (!header || bytes.size() - header->size < header->value_size) return std::nullopt;
  const ByteView whole = bytes.first(header->size + header->value_size);
  bytes = bytes.subspan(whole.size());
  return Tlv{whole[0], whole.subspan(header->size), whole};
}

std::optional<std::size_t> tlv_size(ByteView beginning) {
  const auto header = read_header(beginning);
  if (!header) return std::nullopt;
  return header->size + header->value_size;
}

Bytes tlv(std::uint8_t tag, ByteView value) {
  const std::size_t size = value.size();
  const auto low = static_cast<std::uint8_t>(size);
  const auto middle = static_cast<std::uint8_t>(size >> 8);
  const auto high = static_cast<std::uint8_t>(size >> 16);
  if (size < 0x80) return joined({Bytes{tag, low}, value});
  if (size < 0x100) return joined({Bytes{tag, 0x81, low}, value});
  if (size < 0x10000) return joined({Bytes{tag, 0x82, middle, low}, value});
  return joined({Bytes{tag, 0x83, high, middle, low}, value});
}

Bytes joined(std::initializer_list<ByteView> parts) {
  Bytes whole;
  std::size_t size = 0;
  for (const ByteView part : parts) size += part.size();
  whole.reserve(size);
  for (const ByteView part : parts) whole.insert(whole.end(), part.begin(), part.end());
  return whole;
}

}  // namespace vezuz_izev
