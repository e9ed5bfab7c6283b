#pragma once

#include <initializer_list>
#include <string_view>
#include <vector>

#include "foundation/bytes.hpp"
#include "foundation/time.hpp"

// A writer of ASN.1 values in DER. Every function gives one whole value; parts are whole values themselves:
//   der::sequence({der::object_identifier("1.2.840.113549.1.7.1"), der::octet_string(content)})
namespace vezuz_izev::der {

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
