#include "foundation/xml.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

using Kind = XmlEvent::Kind;
using testing::ElementsAre;

TEST(XmlReader, gives_every_event_as_it_stands) {
  const std::string_view document =
      "<?xml version='1.0'?>\r\n<!-- a --><?go  on?>\n"
      "<a  b = '1>2'\r\n\tc=\"&lt;'\" >x\r\n\ry&amp;&#x1EBF;<![CDATA[<&]] ]>]]><p:e f=''/><e />z</a "
      ">\n<?end?> ";
  const std::vector<std::pair<Kind, std::string_view>> expected = {
      {Kind::declaration, "xml version='1.0'"},
      {Kind::text, "\r\n"},
      {Kind::comment, " a "},
      {Kind::instruction, "go  on"},
      {Kind::text, "\n"},
      {Kind::start_tag, "a  b = '1>2'\r\n\tc=\"&lt;'\" "},
      {Kind::text, "x\r\n\ry"},
      {Kind::reference, "amp"},
      {Kind::reference, "#x1EBF"},
      {Kind::cdata, "<&]] ]>"},
      {Kind::empty_tag, "p:e f=''"},
      {Kind::empty_tag, "e "},
      {Kind::text, "z"},
      {Kind::end_tag, "a "},
      {Kind::text, "\n"},
      {Kind::instruction, "end"},
      {Kind::text, " "},
  };
  const std::string text = "\uFEFF" + std::string(document);
  XmlReader reader(text);
  std::string all, meaning;
  for (const auto& [kind, content] : expected) {
    const auto event = reader.next();
    ASSERT_TRUE(event) << content;
    EXPECT_EQ(event->kind, kind) << content;
    EXPECT_EQ(event->content(), content);
    EXPECT_EQ(event->offset, 3 + all.size());
    all += event->source;
    meaning += event->text();
  }
  EXPECT_FALSE(reader.next());
  EXPECT_FALSE(reader.fault());
  EXPECT_EQ(all, document);
  EXPECT_EQ(meaning, "\n\nx\n\ny&ế<&]] ]>z\n ");
}

TEST(XmlReader, reads_attributes_raw_and_resolved) {
  XmlReader reader("<a  b = '1>2\"'\r\n\tp:c=\"&lt;&#10;\r\n\té'\" />");
  const auto event = reader.next();
  ASSERT_TRUE(event);
  const auto attributes = event->attributes();
  ASSERT_EQ(attributes.size(), 2u);
  EXPECT_EQ(attributes[0].name, "b");
  EXPECT_EQ(attributes[0].source, "1>2\"");
  EXPECT_EQ(attributes[1].name, "p:c");
  EXPECT_EQ(attributes[1].source, "&lt;&#10;\r\n\té'");
  EXPECT_EQ(attributes[1].value(), "<\n  é'");
  EXPECT_EQ(attributes[0].value(), "1>2\"");
}

TEST(XmlReader, knows_the_path_and_the_namespaces_in_force) {
  XmlReader reader("<a xmlns='u&amp;1' xmlns:p='2'><p:b xmlns:p='3' xmlns=''><c/></p:b><d xmlns:q='4'/></a>");
  const auto namespaces = [&] {
    std::string all;
    for (const auto& [prefix, uri] : reader.namespaces().all()) all += prefix + "=" + uri + " ";
    return all;
  };
  reader.next();
  EXPECT_EQ(namespaces(), "=u&1 p=2 ");
  reader.next();
  reader.next();  // <c/>
  EXPECT_THAT(reader.path(), ElementsAre("a", "p:b", "c"));
  EXPECT_EQ(namespaces(), "p=3 ");
  EXPECT_EQ(reader.next()->kind, Kind::end_tag);
  EXPECT_THAT(reader.path(), ElementsAre("a", "p:b"));
  EXPECT_EQ(reader.namespaces().find("p"), "3");
  reader.next();  // <d/>
  EXPECT_EQ(namespaces(), "=u&1 p=2 q=4 ");
  reader.next();
  EXPECT_EQ(namespaces(), "=u&1 p=2 ");
  EXPECT_FALSE(reader.namespaces().find("q"));
  EXPECT_TRUE(reader.namespaces().find("xml"));
}

std::string nested(std::size_t levels) {
  std::string text;
  for (std::size_t i = 0; i < levels; ++i) text += "<a>";
  for (std::size_t i = 0; i < levels; ++i) text += "</a>";
  return text;
}

TEST(XmlReader, says_why_it_refuses_a_text) {
  using Fault = XmlFault::Kind;
  for (const auto& [text, kind] : std::initializer_list<std::pair<std::string, Fault>>{
           {"<a><b></a>", Fault::malformed},
           {"<a b='1' b='2'/>", Fault::bad_attribute},
           {"<a b=1/>", Fault::bad_attribute},
           {"<a xmlns:='u'/>", Fault::bad_attribute},
           {"<a xmlns='" + std::string(2049, 'u') + "'/>", Fault::bad_attribute},
           {"<a>]]></a>", Fault::malformed},
           {"<a>\xE9</a>", Fault::not_utf8},
           {std::string("<\0a\0/\0>\0", 8), Fault::not_utf8},
           {std::string("\0<\0a\0/\0>", 8), Fault::not_utf8},
           {std::string("\xFF\xFE<\0a\0/\0>\0", 10), Fault::not_utf8},
           {"<a>&#0;</a>", Fault::bad_character_reference},
           {"<a b='&#-1;'/>", Fault::bad_character_reference},
           {"<a>&#65;&</a>", Fault::malformed},
           {"<a/></a>", Fault::malformed},
           {" <?xml version='1.0'?><a/>", Fault::malformed},
           {"<!DOCTYPE a><a/>", Fault::doctype},
           {"<!DOCTYPE a [<!ENTITY b 'c'>]><a>&b;</a>", Fault::doctype},
           {"<a>&nbsp;</a>", Fault::unknown_entity},
           {"<a b='&nbsp;'/>", Fault::unknown_entity},
           {"", Fault::unfinished},
           {"<!-- a -->", Fault::unfinished},
           {"<a><b>c</b>", Fault::unfinished},
           {"<a/> <!-- > --><b/>", Fault::second_root},
           {"x<a/>", Fault::text_outside_root},
           {"<a/>, x", Fault::text_outside_root},
           {"<a/> &lt;", Fault::text_outside_root},
           {"<a/><![CDATA[x]]>", Fault::cdata_outside_root},
           {"<![CDATA[x]]><a/>", Fault::cdata_outside_root},
           {nested(1001), Fault::too_deep},
       }) {
    XmlReader reader(text);
    while (reader.next()) {
    }
    ASSERT_TRUE(reader.fault()) << text;
    EXPECT_EQ(reader.fault()->kind, kind) << text << ": " << reader.fault()->message;
    EXPECT_EQ(canonical_xml(text).error().kind, kind) << text;
  }
  EXPECT_TRUE(canonical_xml(nested(1000)));
  EXPECT_EQ(canonical_xml("<a>\n <b></c></a>").error().message, "mismatched tag at line 2 column 7");
}

TEST(XmlReader, says_in_what_part_a_fault_lies) {
  using Place = XmlFault::Place;
  for (const auto& [text, place] : std::initializer_list<std::pair<std::string, Place>>{
           {"<a\xE9/>", Place::element_name},
           {"<a b='>' c\xE9='1'/>", Place::attribute_name},
           {"<a b=\"'>\xE9\"/>", Place::attribute_value},
           {"<a b='&nbsp;'/>", Place::attribute_value},
           {"<a b='&#0;'/>", Place::attribute_value},
           {"<a b='1' xmlns:p='\xE9'/>", Place::namespace_value},
           {"<a><!-- <b ' --><![CDATA[<?]]><?p <![CDATA[?>\xE9</a>", Place::text},
           {"<a><![CDATA[<b>\xE9]]></a>", Place::cdata},
           {"<a><?p \xE9?></a>", Place::instruction},
           {"<a><!-- \xE9 --></a>", Place::elsewhere},
       })
    EXPECT_EQ(canonical_xml(text).error().place, place) << text;
}

TEST(XmlReader, refuses_markup_that_would_cost_many_times_its_size) {
  const auto repeated = [](std::size_t count, const std::string& front, const std::string& back) {
    std::string text;
    for (std::size_t i = 0; i < count; ++i) text += front + std::to_string(i) + back;
    return text;
  };
  const std::string megabyte(1 << 20, 'x');
  for (const auto& [text, words] : std::initializer_list<std::pair<std::string, std::string>>{
           {"<a" + repeated(200'000, " b", "=''") + "/>", "too many different names"},
           {"<a>" + repeated(200'000, "<b", "/>") + "</a>", "too many different names"},
           {"<a" + repeated(20'000, " xmlns:p", "='u'") + "/>", "too many namespace declarations"},
           {repeated(5, "<a", " b='" + megabyte + "'>"), "markup is too long"},
           {"<a><!--" + repeated(5, "", megabyte) + "--></a>", "markup is too long"},
           // As much again is welcome where it does not pile up.
           {"<a>" + repeated(200'000, "<b xmlns:p='u' c='", "'/>") + "</a>", ""},
           {"<a>" + repeated(9, "<b", " c='" + megabyte + "'/>") + "</a>", ""},
           {"<a>" + repeated(9, "", megabyte) + "<![CDATA[" + repeated(9, "", megabyte) + "]]></a>", ""},
       }) {
    XmlReader reader(text);
    while (reader.next()) {
    }
    const std::string said = reader.fault() ? reader.fault()->message : "";
    EXPECT_EQ(said.substr(0, said.find(" at line")), words) << text.substr(0, 30);
  }
}

TEST(XmlReader, puts_long_events_together) {
  const std::string longer(300'000, 'x');
  const std::string document = "<a b='" + longer + "'>" + longer + "\n" + longer + "<!--" + longer +
                               "--><![CDATA[" + longer + "\n]]></a>";
  XmlReader reader(document);
  std::vector<std::size_t> sizes;
  while (const auto event = reader.next()) sizes.push_back(event->content().size());
  EXPECT_FALSE(reader.fault());
  EXPECT_THAT(sizes,
              ElementsAre(longer.size() + 6, 2 * longer.size() + 1, longer.size(), longer.size() + 1, 1));
}

TEST(XmlText, escapes_what_is_asked) {
  EXPECT_EQ(escape_xml("a&<>\"'ế"), "a&amp;&lt;&gt;&quot;&apos;ế");
  EXPECT_EQ(escape_xml("a&amp;<>\"'", "&<>"), "a&amp;amp;&lt;&gt;\"'");
  EXPECT_EQ(xml_local_name("a:b:c"), "c");
  EXPECT_EQ(xml_local_name("c"), "c");
  EXPECT_EQ(xml_prefix("a:b:c"), "a");
  EXPECT_EQ(xml_prefix("c"), "");
}

}  // namespace
}  // namespace vezuz_izev
