#include "foundation/json.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

using Pairs = std::initializer_list<std::pair<std::string_view, std::string_view>>;

std::string nested(int levels) {
  return std::string(levels, '[') + std::string(levels, ']');
}

std::string fault_of(std::string_view text, JsonGrammar grammar = JsonGrammar::strict) {
  const auto value = parse_json(text, grammar);
  return value ? "read as " + write_json(*value) : value.error().path + "|" + value.error().with_place(text);
}

TEST(Json, writes_back_what_it_read) {
  for (const auto& [text, written] : Pairs{
           {" {\"b\" : [ ] ,\t\"a\":{}, \"b\":[1,true,false,null]}\r\n",
            R"({"b":[],"a":{},"b":[1,true,false,null]})"},
           {R"("\"\\\/\b\f\n\r\t\u0001\u001F\u007fế\u1EBF\uD83D\uDE00/")",
            "\"\\\"\\\\/\\b\\f\\n\\r\\t\\u0001\\u001f\u007Fếế😀/\""},
           {"\"a string of more than eight characters\\n, and a quote\\\"\"",
            "\"a string of more than eight characters\\n, and a quote\\\"\""},
           {"[0,-1,18446744073709551615,-9223372036854775808]",
            "[0,-1,18446744073709551615,-9223372036854775808]"},
           {"[120.0,1.5,-0.25,1e2,12.5E-1,-0,0.1]", "[120.0,1.5,-0.25,100.0,1.25,-0.0,0.1]"},
           {"[18446744073709551616,-9223372036854775809,1e15,123456789012345680,1e16]",
            "[1.8446744073709552e19,-9.223372036854776e18,1000000000000000.0,123456789012345680,1e16]"},
           {"[0.00001,0.000001,1.25e-7]", "[0.00001,1e-6,1.25e-7]"},
           {"[1e-400,-0.01E-99999999999999999999,5e-324]", "[0.0,-0.0,5e-324]"},
       }) {
    const auto value = parse_json(text);
    ASSERT_TRUE(value) << text << ": " << value.error().with_place(text);
    EXPECT_EQ(write_json(*value), written) << text;
    EXPECT_EQ(write_json(parse_json(written).value()), written);
  }
}

TEST(Json, says_what_is_wrong_and_where) {
  for (const auto& [text, fault] : Pairs{
           {"", "|EOF while parsing a value at line 1 column 0"},
           {"{} x", "|trailing characters at line 1 column 4"},
           {"{\n \"a\": [1,\n{\"b\": tru}]}", "a[1].b|expected value at line 3 column 7"},
           {"{\"a\":1,}", "|trailing comma at line 1 column 8"},
           {"{\"a\" 1}", "|expected `:` at line 1 column 6"},
           {"{a:1}", "|key must be a string at line 1 column 2"},
           {"[1 2]", "|expected `,` or `]` at line 1 column 4"},
           {"[1,", "|EOF while parsing a list at line 1 column 3"},
           {"[\"a\t\"]", "[0]|control character found while parsing a string at line 1 column 4"},
           {"\"a", "|EOF while parsing a string at line 1 column 2"},
           {"\"\\x41\"", "|invalid escape at line 1 column 3"},
           {"\"\\ud800\\u0041\"", "|lone surrogate in a string at line 1 column 14"},
           {"\"\\udc00\"", "|lone surrogate in a string at line 1 column 8"},
           {"\"\\u00", "|EOF while parsing a string at line 1 column 5"},
           {"[\"ế\xFF\"]", "|invalid UTF-8 at line 1 column 6"},
           {"0.01e+400", "|number out of range at line 1 column 9"},
           {"1e400", "|number out of range at line 1 column 5"},
       })
    EXPECT_EQ(fault_of(text), fault);
  for (const auto text :
       {"01", "-", "1.", ".5", "+1", "1e", "0x1", "NaN", "'a'", "// c\n1", "\uFEFF1", "\u00A01"})
    EXPECT_FALSE(parse_json(text)) << text;
}

TEST(Json, reads_127_levels) {
  EXPECT_TRUE(parse_json(nested(127)));
  EXPECT_EQ(parse_json(nested(128)).error().message, "recursion limit exceeded");
  const auto in_member = [](int levels) {
    return "{\"a\":" + nested(levels) + ",\"b\":" + nested(levels) + "}";
  };
  EXPECT_TRUE(parse_json(in_member(126)));
  EXPECT_FALSE(parse_json(in_member(127)));
  EXPECT_FALSE(parse_json(nested(1'000'000), JsonGrammar::relaxed));
}

TEST(Json, reads_a_hundred_thousand_values) {
  std::string objects = "[";
  for (int i = 0; i < 49'999; ++i) objects += R"({"":0},)";
  EXPECT_TRUE(parse_json(objects + "0]"));
  EXPECT_EQ(parse_json(objects + "0,0]").error().message, "too many values");
}

TEST(Json, reads_the_relaxed_grammar) {
  for (const auto& [text, written] : Pairs{
           {"\uFEFF/* a */ { SvcName: 'efy', // b\n $_1: \"it's\", 'c': [1,2,], tên\\u0031: null,\u00A0} //",
            R"({"SvcName":"efy","$_1":"it's","c":[1,2],"tên1":null})"},
           {"[0x1F, -0x0, -0xa, +1, .5, 5., -.5e1, Infinity, -Infinity, NaN]",
            "[31,-0.0,-10,1,0.5,5.0,-5.0,null,null,null]"},
           {"'a\\\r\nb\\\u2028c\\x41\\v\\0\\'\\q\\ế\t\"'", "\"abcA\\u000b\\u0000'qế\\t\\\"\""},
       }) {
    const auto value = parse_json(text, JsonGrammar::relaxed);
    ASSERT_TRUE(value) << text << ": " << value.error().with_place(text);
    EXPECT_EQ(write_json(*value), written);
  }
  for (const auto text : {"{,}", "[1,,2]", "[,]", "{1a:1}", "{a b:1}", "/* 1", "01", "0x", ".", "'a\nb'",
                          "'\\1'", "'\\01'", "{\\u0020:1}", "1 // a\n 2", "undefined", "\"a'"})
    EXPECT_FALSE(parse_json(text, JsonGrammar::relaxed)) << text;
}

TEST(Json, tells_whole_numbers_from_others) {
  const auto value = parse_json("[1, 1.0, 256, -1, 1e0, \"1\"]").value();
  const auto& numbers = *value.array();
  EXPECT_EQ(numbers[0].integer<std::uint8_t>(), 1);
  for (std::size_t i = 1; i < numbers.size(); ++i) EXPECT_FALSE(numbers[i].integer<std::uint8_t>()) << i;
  EXPECT_EQ(numbers[3].integer<int>(), -1);
  EXPECT_EQ(numbers[4].number(), 1.0);
}

TEST(Json, knows_repeated_names_and_sorts_by_bytes) {
  const auto value = parse_json(R"({"b":1,"B":{"y":1,"x":[{"d":1,"c":2}]},"b":2,"é":0,"a":3,"b":4})").value();
  EXPECT_EQ(value.find("b")->integer<int>(), 4);
  EXPECT_EQ(value.find("c"), nullptr);
  EXPECT_EQ(value.object()->members().size(), 6u);
  EXPECT_EQ(write_sorted_json(value), R"({"B":{"x":[{"c":2,"d":1}],"y":1},"a":3,"b":4,"é":0})");
}

TEST(Json, is_built_in_place) {
  const std::optional<std::string> none;
  const Json reply = JsonObject{{"ok", true},           {"count", std::size_t{2}},
                                {"label", none},        {"texts", std::vector<std::string>{"a", "b"}},
                                {"empty", JsonArray{}}, {"data", JsonObject{{"x", -1}, {"y", "z"}}}};
  EXPECT_EQ(write_json(reply),
            R"({"ok":true,"count":2,"label":null,"texts":["a","b"],"empty":[],"data":{"x":-1,"y":"z"}})");
  EXPECT_EQ(write_indented_json(reply), R"({
  "ok": true,
  "count": 2,
  "label": null,
  "texts": [
    "a",
    "b"
  ],
  "empty": [],
  "data": {
    "x": -1,
    "y": "z"
  }
})");
}

}  // namespace
}  // namespace vezuz_izev
