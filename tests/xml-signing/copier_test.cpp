#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "xml-signing/xml_signing.hpp"

namespace vezuz_izev {
namespace {

using Kind = XmlFault::Kind;

XmlResult<XmlCopy> copy_of(std::string_view xml, CopyHabits habits = {}) {
  return XmlCopier(xml, habits).finish();
}

TEST(XmlCopier, copies_by_the_habits) {
  const std::string_view xml =
      "\uFEFF<?xml version='1.0'?>\r\n<a\n k='q\"r'><!--c--><?p?><b c=\"&#65;\" /><![CDATA[<'&]]>&lt;</a >";
  for (const auto& [habits, expected] : std::initializer_list<std::pair<CopyHabits, std::string_view>>{
           {{.empty_tags = EmptyTags::as_read},
            "<?xml version='1.0'?>\r\n<a\n k='q\"r'><!--c--><?p?><b c=\"&#65;\" /><![CDATA[<'&]]>&lt;</a>"},
           {{.declaration = Declaration::replaced, .comments = Kept::no, .cdata = Cdata::as_text},
            "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<a\n k='q\"r'><?p?><b c=\"&#65;\" "
            "></b>&lt;&apos;&amp;&lt;</a>"},
           {{.declaration = Declaration::dropped, .instructions = Kept::no, .start_tags = StartTags::tidied},
            "\r\n<a k=\"q&quot;r\"><!--c--><b c=\"&#65;\"></b><![CDATA[<'&]]>&lt;</a>"},
       })
    EXPECT_EQ(copy_of(xml, habits).value().text(), expected);
}

TEST(XmlCopier, lets_json_in_cdata_grow_but_not_quotes_alone) {
  const auto copy_with = [](std::string_view piece) {
    std::string xml = "<a><![CDATA[";
    while (xml.size() < 2'000'000) xml += piece;
    return copy_of(xml + "]]></a>", {.cdata = Cdata::as_text});
  };
  EXPECT_TRUE(copy_with(R"({"ma":"123","ten":"An"},)").value().text().ends_with("An&quot;},</a>"));
  EXPECT_FALSE(copy_with("\"").has_value());
}

TEST(XmlCopier, takes_white_space_before_a_declaration_only_if_that_goes) {
  const std::string_view xml = "\uFEFF\n <?xml version='1.0'?><a/>";
  EXPECT_EQ(copy_of(xml, {.declaration = Declaration::dropped}).value().text(), "\n <a></a>");
  EXPECT_FALSE(copy_of(xml));
}

TEST(XmlCopier, repeats_inherited_declarations_as_they_were_written) {
  XmlCopier copier(
      "<a xmlns:z='u:&amp;\"' xmlns='u:1' xmlns:o='u:2'><x xmlns:x='u:x'/><m xmlns=''><b xmlns:o='u:3' "
      "/></m></a>",
      {});
  while (copier.next_tag()) {
    if (!copier.opens() || !copier.path_ends_with({"m", "b"})) continue;
    copier.add_attribute("Id", "1&2");
    EXPECT_EQ(copier.attribute("Id"), "1&amp;2");
    copier.mark_reference(XmlCopier::Inherited::repeated);
  }
  EXPECT_EQ(copier.finish().value().reference_text(),
            R"(<b xmlns:o='u:3'  Id="1&amp;2" xmlns="" xmlns:z="u:&amp;&quot;"></b>)");
}

TEST(XmlCopier, sets_every_id_but_no_declaration) {
  XmlCopier copier("<a xmlns:id='u:1'  k='v'><b ID='7' id:Id='8'/></a>", {});
  while (copier.next_tag())
    if (copier.opens()) copier.set_id("n");
  EXPECT_EQ(copier.finish().value().text(), R"(<a xmlns:id="u:1" k="v" id="n"><b ID="n" id:Id="n"></b></a>)");
}

TEST(XmlCopier, leaves_elements_out_and_opens_the_one_for_the_signature) {
  const std::vector<std::string> place{"a", "s"};
  XmlCopier copier("<a><old><old>x</old><s/></old>y<old/><e/><s/></a>", {.empty_tags = EmptyTags::as_read});
  while (copier.next_tag()) {
    if (copier.closes() && copier.path_is(place)) copier.mark_signature();
    if (copier.opens() && copier.name() == "old" && copier.is_inside("a")) copier.leave_out_element();
  }
  EXPECT_EQ(copier.finish().value().with_signature("SIG"), "<a>y<e/><s>SIG</s></a>");
}

TEST(XmlCopier, refuses_what_verifiers_would_unless_told_otherwise) {
  for (const auto& [xml, kind] : std::initializer_list<std::pair<std::string_view, Kind>>{
           {"<p:a/>", Kind::undeclared_prefix},
           {"<a><b xmlns:p='u:1'/><c p:d=''/></a>", Kind::undeclared_prefix},
           {"<a xmlns:p='u:1'><p:b:c/></a>", Kind::undeclared_prefix},
           {"<a xmlns:p=''/>", Kind::bad_attribute},
           {"<a xmlns:p='u:1' xmlns:q='u:&#49;'><b p:c='' q:c=''/></a>", Kind::bad_attribute},
           {"<a xmlns:xml='u:1'/>", Kind::bad_attribute},
           {"<a xmlns:xmlns='u:1'/>", Kind::bad_attribute},
           {"<a xmlns='http://www.w3.org/XML/1998/namespace'/>", Kind::bad_attribute},
           {"<a xmlns:p='http://www.w3.org/2000/xmlns/'/>", Kind::bad_attribute},
           {"<a xmlns:p:q='u:1'/>", Kind::bad_attribute},
           {"<?xml version='1.0' encoding = 'ISO-8859-1'?><a>é</a>", Kind::other_encoding},
           {"<?xml version='1.0' encoding=\"utf-16\"?><a/>", Kind::other_encoding},
       }) {
    EXPECT_EQ(copy_of(xml).error().kind, kind) << xml;
    EXPECT_TRUE(copy_of(xml, {.checks = XmlChecks::well_formed})) << xml;
  }
  for (const std::string_view xml : {
           "<a xmlns:xml='http://www.w3.org/XML/1998/namespace' xml:lang='vi'/>",
           "<a xmlns='u:1' xmlns:p='u:1' xmlns:q='u:2' b='' p:b='' q:b='' p:c=''/>",
           "\uFEFF<?xml version='1.0' encoding='ISO-8859-1'?><a>e</a>",
       })
    EXPECT_TRUE(copy_of(xml)) << xml;
}

TEST(XmlFaults, get_the_dialects_words_or_the_readers) {
  constexpr XmlFaultWords WORDS[] = {{Kind::not_utf8, "in CDATA", XmlFault::Place::cdata},
                                     {Kind::not_utf8, "anywhere"}};
  EXPECT_EQ(describe_xml_fault(copy_of("<a><![CDATA[\xE9]]></a>").error(), WORDS), "in CDATA");
  EXPECT_EQ(describe_xml_fault(copy_of("<a>\xE9</a>").error(), WORDS), "anywhere");
  EXPECT_EQ(describe_xml_fault(copy_of("<a></b>").error(), WORDS), "mismatched tag at line 1 column 6");

  const std::string_view two_roots = " <?xml version='1.0'?><a/><b/><c/>";
  const auto second =
      second_root_tag(two_roots, copy_of(two_roots, {.declaration = Declaration::dropped}).error());
  EXPECT_EQ(second.value().source, "<b/>");
}

}  // namespace
}  // namespace vezuz_izev
