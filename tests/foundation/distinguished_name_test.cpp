#include "foundation/distinguished_name.hpp"

#include <gtest/gtest.h>

#include "foundation/der.hpp"

namespace vezuz_izev {
namespace {

Bytes attribute(std::string_view type, std::uint8_t tag, std::string_view value) {
  return der::sequence({der::object_identifier(type), der::value(tag, {as_bytes(value)})});
}

TEST(DistinguishedName, is_written_as_each_dialect_wants_it) {
  constexpr std::string_view COUNTRY = "2.5.4.6", UNIT = "2.5.4.11", NAME = "2.5.4.3", TAX_CODE = "1.2.3";
  constexpr std::uint8_t UTF8 = 12, PRINTABLE = 19, BMP = 30, INTEGER = 2;
  const auto name = parse_name(der::sequence(
      {der::value(der::SET, {attribute(COUNTRY, PRINTABLE, "VN")}),
       der::value(der::SET, {attribute(UNIT, BMP, {"\0A", 2}), attribute(UNIT, INTEGER, "\x2A")}),
       der::value(der::SET, {attribute(NAME, UTF8, " Công ty \"A\", B ")}),
       der::value(der::SET, {attribute(TAX_CODE, UTF8, "#1\n")})}));
  ASSERT_TRUE(name);
  EXPECT_EQ(first_text(*name, COMMON_NAME_TYPE), " Công ty \"A\", B ");

  constexpr NameStyle::ShortName TWO[] = {{COUNTRY, "C"}, {NAME, "CN"}};
  EXPECT_EQ(name_text(*name), "C=VN, OU=A + OU=2A, CN= Công ty \"A\", B , OID(1.2.3)=#1\n");
  EXPECT_EQ(name_text(*name, {.short_names = TWO,
                              .other_types = "{}",
                              .values = NameStyle::Values::escaped,
                              .last_name_first = true}),
            "1.2.3=\\#1\n, CN=\\ Công ty \\\"A\\\"\\, B\\ , 2.5.4.11=#0041 + 2.5.4.11=#2A, C=VN");
  EXPECT_EQ(name_text(*name, {.other_types = "{}",
                              .values = NameStyle::Values::standard,
                              .last_name_first = true,
                              .between_names = ",",
                              .between_attributes = "+"}),
            "1.2.3=#0c0323310a,CN=\\ Công ty \\\"A\\\"\\, B\\ ,2.5.4.11=#1e020041+2.5.4.11=#02012a,C=VN");
}

TEST(DistinguishedName, may_be_damaged) {
  const Bytes damaged =
      der::sequence({der::value(der::SET, {attribute("2.5.4.3", der::UTF8_STRING, "A\xFF")})});
  EXPECT_EQ(name_text(*parse_name(damaged)), "CN=A\uFFFD");
  EXPECT_EQ(name_text(*parse_name(damaged), {.damaged_name = "<unreadable>"}), "<unreadable>");
  EXPECT_EQ(name_text(*parse_name(der::sequence({}))), "");
  for (const Bytes& no_name :
       {Bytes{}, der::null(), joined({damaged, damaged}), der::sequence({der::value(der::SET, {})}),
        der::sequence({der::value(der::SET, {der::sequence({der::object_identifier("2.5.4.3")})})})})
    EXPECT_FALSE(parse_name(no_name));
}

}  // namespace
}  // namespace vezuz_izev
