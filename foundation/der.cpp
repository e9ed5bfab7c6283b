#include "foundation/der.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <ranges>
#include <stdexcept>

namespace vezuz_izev::der {
namespace {

constexpr std::size_t MOST_LENGTH_OCTETS = 4;

struct Header {
  std::size_t size;
  std::size_t content_size;
};

std::optional<Header> read_header(ByteView bytes) {
  if (bytes.size() < 2) return std::nullopt;
  const bool tag_goes_on = (bytes[0] & 0x1F) == 0x1F;
  if (tag_goes_on) return std::nullopt;
  if (bytes[1] < 0x80) return Header{2, bytes[1]};

  const std::size_t length_octets = bytes[1] & 0x7F;
  if (length_octets == 0 || length_octets > MOST_LENGTH_OCTETS || bytes.size() < 2 + length_octets)
    return std::nullopt;
  std::size_t content_size = 0;
  for (const std::uint8_t octet : bytes.subspan(2, length_octets)) content_size = content_size << 8 | octet;
  return Header{2 + length_octets, content_size};
}

void append_length(Bytes& target, std::size_t length) {
  if (length < 0x80) {
    target.push_back(static_cast<std::uint8_t>(length));
    return;
  }
  int octets = 1;
  while (length >> (8 * octets) != 0) ++octets;
  target.push_back(static_cast<std::uint8_t>(0x80 + octets));
  while (octets-- > 0) target.push_back(static_cast<std::uint8_t>(length >> (8 * octets)));
}

// Seven bits an octet, the highest first; all but the last carry the high bit.
void append_arc(Bytes& target, std::uint64_t arc) {
  int groups = 1;
  while (groups < 10 && arc >> (7 * groups) != 0) ++groups;
  while (groups-- > 0) {
    const auto bits = static_cast<std::uint8_t>(arc >> (7 * groups) & 0x7F);
    target.push_back(groups > 0 ? bits | 0x80 : bits);
  }
}

}  // namespace

std::optional<Value> take(ByteView& bytes) {
  const auto header = read_header(bytes);
  if (!header || bytes.size() - header->size < header->content_size) return std::nullopt;
  const ByteView whole = bytes.first(header->size + header->content_size);
  bytes = bytes.subspan(whole.size());
  return Value{whole[0], whole.subspan(header->size), whole};
}

std::optional<ByteView> take(ByteView& bytes, std::uint8_t tag) {
  if (bytes.empty() || bytes[0] != tag) return std::nullopt;
  const auto value = take(bytes);
  return value ? std::optional(value->content) : std::nullopt;
}

std::optional<std::size_t> size_told_by(ByteView beginning) {
  const auto header = read_header(beginning);
  return header ? std::optional(header->size + header->content_size) : std::nullopt;
}

std::string dotted(ByteView object_identifier) {
  std::string text;
  std::uint64_t arc = 0;
  for (const std::uint8_t octet : object_identifier) {
    arc = arc << 7 | (octet & 0x7F);
    if ((octet & 0x80) != 0) continue;
    // The first two numbers share one; the first of them is 0, 1 or 2.
    const std::uint64_t first = std::min<std::uint64_t>(arc / 40, 2);
    text += text.empty() ? fmt::format("{}.{}", first, arc - 40 * first) : fmt::format(".{}", arc);
    arc = 0;
  }
  return text;
}

Bytes value(std::uint8_t tag, Parts content) {
  std::size_t length = 0;
  for (const ByteView part : content) length += part.size();
  Bytes encoded;
  encoded.reserve(length + 10);
  encoded.push_back(tag);
  append_length(encoded, length);
  for (const ByteView part : content) append_bytes(encoded, part);
  return encoded;
}

Bytes sequence(Parts parts) {
  return value(SEQUENCE, parts);
}

Bytes set_of(std::vector<Bytes> members) {
  std::ranges::sort(members);
  Bytes content;
  for (const Bytes& member : members) append_bytes(content, member);
  return value(SET, {content});
}

Bytes boolean(bool truth) {
  return {BOOLEAN, 1, static_cast<std::uint8_t>(truth ? 0xFF : 0x00)};
}

Bytes integer(std::uint64_t number) {
  std::uint8_t octets[8];
  for (int i = 0; i < 8; ++i) octets[i] = static_cast<std::uint8_t>(number >> (56 - 8 * i));
  return unsigned_integer(octets);
}

Bytes unsigned_integer(ByteView big_endian) {
  const auto first = std::ranges::find_if(big_endian, [](std::uint8_t octet) { return octet != 0; });
  const ByteView digits(first, big_endian.end());
  // A set high bit would make the number negative.
  const bool needs_zero = digits.empty() || digits.front() >= 0x80;
  const std::uint8_t zero[] = {0};
  return value(INTEGER, {ByteView(zero).first(needs_zero ? 1 : 0), digits});
}

Bytes octet_string(ByteView content) {
  return value(OCTET_STRING, {content});
}

Bytes null() {
  return {NULL_VALUE, 0};
}

Bytes object_identifier(std::string_view dotted) {
  std::vector<std::uint64_t> arcs;
  for (const auto part : std::views::split(dotted, '.')) {
    const std::string_view digits(part.begin(), part.end());
    const auto [stop, error] = std::from_chars(digits.begin(), digits.end(), arcs.emplace_back());
    if (error != std::errc() || stop != digits.end()) throw std::invalid_argument("object identifier");
  }
  if (arcs.size() < 2) throw std::invalid_argument("object identifier");
  Bytes content;
  append_arc(content, arcs[0] * 40 + arcs[1]);
  for (std::size_t i = 2; i < arcs.size(); ++i) append_arc(content, arcs[i]);
  return value(OBJECT_IDENTIFIER, {content});
}

Bytes time(UtcTime time) {
  const std::string text = format_utc(time, "%Y%m%d%H%M%SZ");
  const bool two_digit_year = text >= "1950" && text < "2050";
  const ByteView digits = as_bytes(text);
  return two_digit_year ? value(UTC_TIME, {digits.subspan(2)}) : value(GENERALIZED_TIME, {digits});
}

Bytes explicit_tag(int number, Parts content) {
  return value(static_cast<std::uint8_t>(CONTEXT + number), content);
}

Bytes implicit_tag(int number, Bytes constructed) {
  constructed.front() = static_cast<std::uint8_t>(CONTEXT + number);
  return constructed;
}

}  // namespace vezuz_izev::der
