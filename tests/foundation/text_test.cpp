#include "foundation/text.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

TEST(Text, tells_utf8_from_other_bytes) {
  const std::string ascii(70, 'a');
  for (const std::string& text : {std::string(), ascii, ascii + "ế" + ascii, std::string("\xF4\x8F\xBF\xBF")})
    EXPECT_TRUE(is_utf8(text)) << text;
  for (const std::string& text :
       {ascii + "\xE9", ascii + "\xE1\xBA" + ascii, std::string("\xC0\x80"), std::string("\xED\xA0\x80"),
        std::string("\xF4\x90\x80\x80"), std::string("\x80")})
    EXPECT_FALSE(is_utf8(text)) << testing::PrintToString(text);
}

TEST(Text, trims_unicode_white_space) {
  EXPECT_EQ(trim("\t\u00A0\u3000 a b\u200B\u2028\r\n"), "a b\u200B");  // U+200B is not white space
  EXPECT_EQ(trim(" \u2003 "), "");
  EXPECT_EQ(trim("\xA0 x \x80"), "\xA0 x \x80");  // not UTF-8, so not white space
}

TEST(Text, splits_into_words_at_unicode_white_space) {
  EXPECT_EQ(split_words(" Công\u00A0\tty  A"), (std::vector<std::string_view>{"Công", "ty", "A"}));
  EXPECT_TRUE(split_words("\u3000 ").empty());
}

TEST(Text, knows_the_control_characters_of_both_ranges) {
  for (const char* text : {"a\tb", "\x1F", "\x7F", "ơ\u0085", "\u009F"})
    EXPECT_TRUE(has_control_character(text)) << testing::PrintToString(text);
  // The second bytes of "Đ" and "ơ" look like controls.
  for (const char* text : {"", " ~", "\u00A0", "Đơn"}) EXPECT_FALSE(has_control_character(text)) << text;
}

TEST(Text, knows_identifiers_by_their_bytes) {
  for (const std::string& text : {std::string("aZ09._:-"), std::string(128, 'a')})
    EXPECT_TRUE(is_identifier(text)) << text;
  for (const std::string& text : {std::string(), std::string(129, 'a'), std::string("a b"),
                                  std::string("a/b"), std::string("ạ"), std::string("a\0", 2)})
    EXPECT_FALSE(is_identifier(text)) << testing::PrintToString(text);
}

TEST(Text, maps_case_without_a_locale) {
  EXPECT_EQ(lower_case("CÔNG TY Điện I İ ΣΑΣ"), "công ty điện i i̇ σας");
  EXPECT_EQ(upper_case("đường straße"), "ĐƯỜNG STRASSE");
  EXPECT_EQ(upper_case(std::string(9, 'a') + "\u0390"), std::string(9, 'A') + "\u0399\u0308\u0301");  // grows
  EXPECT_EQ(ascii_lower("ĐA"), "Đa");
}

TEST(Text, shortens_by_characters) {
  EXPECT_EQ(character_count("Nguyễn"), 6u);
  EXPECT_EQ(shorten("Nguyễn", 5), "Nguyễ");
  EXPECT_EQ(shorten("Nguyễn", 6), "Nguyễn");
  EXPECT_EQ(shorten("Nguyễn", 0), "");
}

TEST(Utf8, has_a_mark_for_each_piece_that_is_not) {
  EXPECT_EQ(valid_utf8("hóa đơn"), "hóa đơn");
  EXPECT_EQ(valid_utf8("a\xFF\xFEz"), "a\uFFFD\uFFFDz");
  EXPECT_EQ(valid_utf8("a\xE1\xBB"), "a\uFFFD");
}

}  // namespace
}  // namespace vezuz_izev
