#pragma once

#include <initializer_list>
#include <optional>
#include <string_view>

#include "foundation/bytes.hpp"
#include "foundation/time.hpp"

// ASN.1 values in DER. Cards write their files and answers in the same way: tag, length, content.
namespace vezuz_izev::der {

enum Tag : std::uint8_t {
  BOOLEAN = 0x01,
  INTEGER = 0x02,
  BIT_STRING = 0x03,
  OCTET_STRING = 0x04,
  NULL_VALUE = 0x05,
  OBJECT_IDENTIFIER = 0x06,
  UTF8_STRING = 0x0C,
  UTC_TIME = 0x17,
  GENERALIZED_TIME = 0x18,
  SEQUENCE = 0x30,
  SET = 0x31,
  CONTEXT = 0xA0,  // [0] around whole values; the number is added
};

struct Value {
  std::uint8_t tag;
  ByteView content;
  ByteView whole;
};

// Takes the first value off the bytes. Nothing, with the bytes unchanged, when they do not hold a whole one.
// Only one-byte tags and definite lengths are read.
std::optional<Value> take(ByteView& bytes);

// The same for a value that must have this tag; gives its content.
std::optional<ByteView> take(ByteView& bytes, std::uint8_t tag);

// The first value's whole size, also when only its beginning is there.
std::optional<std::size_t> size_told_by(ByteView beginning);

// "1.2.840.113549" from the content of an OBJECT IDENTIFIER.
std::string dotted(ByteView object_identifier);

// Each of these gives one whole value; parts are whole values themselves:
//   der::sequence({der::object_identifier("1.2.840.113549.1.7.1"), der::octet_string(content)})
using Parts = std::initializer_list<ByteView>;

Bytes value(std::uint8_t tag, Parts content);

Bytes sequence(Parts parts);
Bytes set_of(std::vector<Bytes> members);  // sorted by their encoding, as DER wants it
Bytes boolean(bool truth);
Bytes integer(std::uint64_t number);
Bytes unsigned_integer(ByteView big_endian);
Bytes octet_string(ByteView content);
Bytes null();
Bytes object_identifier(std::string_view dotted);  // "1.2.840.113549"; a bad one is a bug and throws

// UTCTime from 1950 to 2049, GeneralizedTime outside; whole seconds.
Bytes time(UtcTime time);

Bytes explicit_tag(int number, Parts content);  // [number] around whole values

// [number] in place of the tag of a constructed value: IMPLICIT tagging.
Bytes implicit_tag(int number, Bytes constructed);

}  // namespace vezuz_izev::der
