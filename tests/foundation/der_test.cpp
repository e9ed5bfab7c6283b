#include "foundation/der.hpp"

#include <gtest/gtest.h>

#include "foundation/encoding.hpp"

namespace vezuz_izev {
namespace {

TEST(Der, writes_the_one_allowed_form) {
  const auto at = [](const char* time) { return der::time(*parse_rfc3339(time)); };
  for (const auto& [encoded, expected] : {
           std::pair{der::integer(0), "020100"},
           {der::integer(127), "02017F"},
           {der::integer(128), "02020080"},
           {der::integer(256), "02020100"},
           {der::unsigned_integer(Bytes{0, 0, 0x90}), "02020090"},
           {der::object_identifier("1.2.840.113549.1.7.2"), "06092A864886F70D010702"},
           {der::object_identifier("2.999.0"), "0603883700"},
           {der::octet_string(Bytes(3)), "0403000000"},
           {der::set_of({der::integer(300), der::integer(2), der::null()}), "31090201020202012C0500"},
           {der::explicit_tag(1, {der::boolean(true)}), "A1030101FF"},
           {der::implicit_tag(0, der::set_of({der::null()})), "A0020500"},
           {at("2049-12-31T23:59:59Z"), "170D3439313233313233353935395A"},
           {at("2050-01-01T00:00:00.9Z"), "180F32303530303130313030303030305A"},
       })
    EXPECT_EQ(hex_upper(encoded), expected);

  EXPECT_EQ(hex_upper(ByteView(der::octet_string(Bytes(200))).first(3)), "0481C8");
  EXPECT_EQ(hex_upper(ByteView(der::octet_string(Bytes(70000))).first(5)), "0483011170");
}

TEST(Der, reads_whole_values_only) {
  for (const char* text : {"", "30", "3001", "308101", "3080", "3085000000000100", "1F0100", "30820100AA"}) {
    const Bytes bytes = decode_hex(text).value();
    ByteView rest = bytes;
    EXPECT_FALSE(der::take(rest)) << text;
    EXPECT_EQ(rest.size(), bytes.size());
  }
  EXPECT_EQ(der::size_told_by(Bytes{0x30, 0x82, 0x01, 0x00}), 260);

  const Bytes two = joined({der::octet_string(Bytes(300, 7)), der::object_identifier("2.999.113549")});
  ByteView rest = two;
  EXPECT_FALSE(der::take(rest, der::SEQUENCE));
  EXPECT_EQ(der::take(rest, der::OCTET_STRING)->size(), 300);
  EXPECT_EQ(der::dotted(*der::take(rest, der::OBJECT_IDENTIFIER)), "2.999.113549");
  EXPECT_TRUE(rest.empty());
}

}  // namespace
}  // namespace vezuz_izev
