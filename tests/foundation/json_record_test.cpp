#include "foundation/json_record.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

struct Content {
  std::string value;
  std::string media_type;
};

struct Order {
  std::vector<std::string> profile;
  std::string id;
  std::vector<Content> documents;
  std::optional<std::string> tax_code;
  std::uint8_t version = 0;
};

JsonResult<Content> read_content(const Json& value) {
  JsonRecord record(value, "Content", {.takes_arrays = true});
  Content content;
  content.value = record.required("val", json_text);
  content.media_type = record.required("mimeType", json_text);
  return record.finish(std::move(content));
}

JsonResult<Order> read_order(const Json& value, JsonRecordRules rules) {
  JsonRecord record(value, "Order", rules);
  Order order;
  order.profile = record.defaulted("profile", json_list(json_text));
  order.id = record.required("id", json_text);
  order.documents = record.required("docs", json_list(read_content));
  order.tax_code = record.optional({"mst", "MST"}, json_text);
  order.version = record.defaulted("version", json_integer<std::uint8_t>);
  return record.finish(std::move(order));
}

std::string summary(std::string_view text, JsonRecordRules rules = {.takes_arrays = true}) {
  const auto order = read_order(parse_json(text).value(), rules);
  if (!order) return order.error().path + "|" + order.error().with_place(text);
  std::string summary = order->id;
  for (const auto& document : order->documents) summary += " " + document.value + ":" + document.media_type;
  if (order->tax_code) summary += " " + *order->tax_code;
  return summary + " " + std::to_string(order->version) + " " + std::to_string(order->profile.size());
}

TEST(JsonRecord, reads_objects_and_arrays) {
  for (const auto& [text, expected] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {R"({"docs":[{"val":"a","mimeType":"b"}],"x":{"id":1},"id":"i","x":0,"MST":"1","version":2})",
            "i a:b 1 2 0"},
           {R"({"id":"i","docs":[],"mst":null,"profile":["p"]})", "i 0 1"},
           {R"([["p"],"i",[["a","b"],{"val":"c","mimeType":"d"}],null,3])", "i a:b c:d 3 1"},
           {R"([["p"],"i",[],"1"])", "i 1 0 1"},  // the last one has a default
       })
    EXPECT_EQ(summary(text), expected) << text;
}

TEST(JsonRecord, reports_the_first_fault) {
  for (const auto& [text, expected] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {"{\n\"profile\":[]}", "|missing field `id` at line 2 column 13"},
           {R"({"id":"i","docs":[],"id":"i"})", "|duplicate field `id` at line 1 column 24"},
           {R"({"id":"i","docs":[],"mst":null,"MST":null})", "|duplicate field `mst` at line 1 column 36"},
           {R"({"docs":[{"val":"a","mimeType":"b"},{"val":null}],"id":1})",
            "docs[1].val|invalid type: null, expected a string at line 1 column 47"},
           {R"({"docs":[{}],"id":1})", "docs[0]|missing field `val` at line 1 column 11"},
           {R"({"id":1.0,"docs":1})",
            "id|invalid type: floating point `1.0`, expected a string at line 1 column 9"},
           {R"({"docs":{},"id":1})", "docs|invalid type: map, expected a sequence at line 1 column 8"},
           {R"({"profile":null})", "profile|invalid type: null, expected a sequence at line 1 column 15"},
           {R"({"version":256})", "version|invalid value: integer `256`, expected u8 at line 1 column 14"},
           {R"({"version":true})", "version|invalid type: boolean `true`, expected u8 at line 1 column 15"},
           {R"("a\"b")", "|invalid type: string \"a\\\"b\", expected struct Order at line 1 column 6"},
           {"[]", "|invalid length 1, expected struct Order with 5 elements at line 1 column 2"},
           {"[[],\"i\",[[\"a\"]],null]",
            "[2][0]|invalid length 1, expected struct Content with 2 elements at line 1 column 14"},
           {"[[],\"i\",[],null,1, 2]", "|trailing characters at line 1 column 20"},
       })
    EXPECT_EQ(summary(text), expected) << text;
}

TEST(JsonRecord, quotes_only_the_beginning_of_an_endless_text) {
  const std::string endless(1 << 20, 'x');
  EXPECT_LT(json_type_fault(Json(endless), "a sequence").message.size(), 5000u);
  EXPECT_LT(parse_json("{\"" + endless + "\":?}").error().path.size(), 5000u);
  EXPECT_LT(summary("{\"id\":\"i\",\"docs\":[],\"" + endless + "\":0}", {.skips_unknown = false}).size(),
            5000u);
}

TEST(JsonRecord, follows_the_rules_of_its_dialect) {
  EXPECT_EQ(summary("[]", {}), "|invalid type: sequence, expected struct Order at line 1 column 0");
  EXPECT_EQ(summary(R"({"id":"i","Id":"i","docs":0})", {.skips_unknown = false}),
            "|unknown field `Id` at line 1 column 14");

  // Sorted first, as some dialects hold their values: the last of a repeated name counts, and faults come by
  // name.
  const auto sorted = sort_members(parse_json(R"({"id":1,"id":"i","version":-1,"docs":7})").value());
  EXPECT_EQ(read_order(sorted, {}).error().path, "docs");
}

}  // namespace
}  // namespace vezuz_izev
