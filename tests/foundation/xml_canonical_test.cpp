#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory>

#include "foundation/xml.hpp"

namespace vezuz_izev {
namespace {

// The form that another implementation gives, comments included.
std::string judged(const std::string& document) {
  const auto file =
      std::filesystem::temp_directory_path() / ("canonical-" + std::to_string(getpid()) + ".xml");
  std::ofstream(file, std::ios::binary) << document;
  const std::string command = "xmllint --nonet --huge --c14n " + file.string();
  const std::unique_ptr<FILE, decltype(&pclose)> tool(popen(command.c_str(), "r"), &pclose);
  std::string output;
  char buffer[4096];
  while (const std::size_t size = fread(buffer, 1, sizeof buffer, tool.get())) output.append(buffer, size);
  std::filesystem::remove(file);
  return output;
}

TEST(CanonicalXml, agrees_with_the_judge) {
  for (const std::string document : {
           "\uFEFF<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n<!-- a -->\r\n<?p  x  y "
           "?>\r\n<a/>\r\n<!--b--> <?q?>\n",
           "<a  b='1'\n\ta=\"2\" />",
           "<a b='\t\r\n x &#9;&#10;&#13;&#32; "
           "&quot;&apos;&lt;&gt;&amp;'>\t\r\n\r&#13;&#9;\"'&lt;&gt;&amp;&#x1EBF;</a >",
           "<a><![CDATA[<b>&amp;]] >\r\n]]><![CDATA[]]>c</a>",
           "<a><!-- -\r\n- --><?x \r\n y?><?y?></a>",
           "<a xmlns='' b=''/>",
           "<a xmlns='u:1'><b xmlns=''><c xmlns=''/><d xmlns='u:1'><e xmlns='u:1'/></d></b></a>",
           "<a xmlns:z='u:a' xmlns:a='u:z' xmlns='u:m' z:c='1' a:b='2' b='3' z:b='4' xml:lang='vi' a='5'/>",
           "<a xmlns:p='u:1'><p:b xmlns:p='u:1'><c xmlns:p='u:2' xmlns:q='u:1'><p:d xmlns:p='u:1' "
           "q:x=''/></c></p:b></a>",
           "<a xmlns:p='http://u/?a=1&#x27;' p:b=''/>",
           "<a xmlns:xml='http://www.w3.org/XML/1998/namespace' xml:space='preserve'> <b/> </a>",
           "<a xmlns:b='u:1' xmlns:a='u:1' b:x='1' a:y='2' xmlns-x='3'/>",
           "<Tờ_khai Mã='ế😀' ö='\u00A0'>\u2028😀\u0085</Tờ_khai>",
       }) {
    const auto canonical = canonical_xml(document, XmlComments::kept);
    ASSERT_TRUE(canonical) << document << ": " << canonical.error().message;
    EXPECT_EQ(*canonical, judged(document)) << document;
    EXPECT_EQ(canonical_xml(*canonical, XmlComments::kept), *canonical) << document;
  }
}

TEST(CanonicalXml, drops_comments) {
  EXPECT_EQ(canonical_xml("<!--a-->\n<?p?><!--b--><a>x<!--c-->y</a><!--d-->"), "<?p?>\n<a>xy</a>");
}

// The judge leaves such an address as it is, which is no XML any more.
TEST(CanonicalXml, escapes_namespaces_like_attributes) {
  EXPECT_EQ(canonical_xml("<a xmlns='u:&amp;&gt;'/>"), "<a xmlns=\"u:&amp;>\"></a>");
}

// Each element is compared with a document of its own that spells out what the element inherits.
TEST(CanonicalXml, writes_an_element_where_it_stands) {
  struct Case {
    std::string document;
    std::string element;  // the start of the element's tag
    std::string alone;
  };
  for (const auto& [document, element, alone] : std::initializer_list<Case>{
           {"<!--x--><a xmlns='u:1' xmlns:p='u:2' xml:lang='vi' c='1'><x xml:id='no'/><b d='2'><c/> "
            "</b><d/></a>",
            "<b", "<b xmlns='u:1' xmlns:p='u:2' xml:lang='vi' d='2'><c/> </b>"},
           {"<a xmlns='u:1' xmlns:p='u:2'><p:m xmlns='' xmlns:p='u:3' xmlns:q='u:4'><b xmlns:q='u:5'><p:c "
            "xmlns='u:1'"
            " xmlns:p='u:3'/></b></p:m></a>",
            "<b", "<b xmlns:p='u:3' xmlns:q='u:5'><p:c xmlns='u:1'/></b>"},
           {"<a xml:lang='vi' xml:space='preserve' xml:base='x'><m xml:lang='en'><b xml:space='default' "
            "z='1'/></m></a>",
            "<b", "<b xml:space='default' z='1' xml:lang='en' xml:base='x'/>"},
           {"<a xmlns='u:1'>\n<a xmlns:q='u:2'/></a>", "<a xmlns:q", "<a xmlns='u:1' xmlns:q='u:2'/>"},
           {"<?p?><a b='2' a='1'/><?q?>", "<a", "<a a='1' b='2'/>"},
       }) {
    const auto canonical = canonical_xml_element(document, document.find(element), XmlComments::kept);
    ASSERT_TRUE(canonical) << document << ": " << canonical.error().message;
    EXPECT_EQ(*canonical, judged(alone)) << document;
  }
  EXPECT_FALSE(canonical_xml_element("<a><b/></a>", 1));
}

TEST(CanonicalXml, needs_declared_prefixes_on_attributes) {
  EXPECT_EQ(canonical_xml("<a p:b=''/>").error().kind, XmlFault::Kind::undeclared_prefix);
  EXPECT_EQ(canonical_xml("<a><b xmlns:p='u:1'/><c p:d=''/></a>").error().kind,
            XmlFault::Kind::undeclared_prefix);
}

TEST(CanonicalXml, passes_the_lost_prefixes_of_a_cut_out_element_when_asked) {
  EXPECT_EQ(canonical_xml("<a z='1' xsi:nil='true' m='2'/>", XmlComments::kept, UndeclaredPrefixes::passed),
            "<a m=\"2\" xsi:nil=\"true\" z=\"1\"></a>");
}

}  // namespace
}  // namespace vezuz_izev
