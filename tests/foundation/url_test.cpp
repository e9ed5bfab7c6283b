#include "foundation/url.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

using Pairs = std::initializer_list<std::pair<std::string_view, std::string_view>>;

TEST(Url, has_the_origin_that_browsers_see) {
  for (const auto& [text, origin] : Pairs{
           {"HTTPS://Example.COM:443/a?b#c", "https://example.com"},
           {"https:/host", "https://host"},
           {"https:\\\\host\\path", "https://host"},
           {" ht\ntp://ho\tst:0080 ", "http://host"},
           {"http://user:p%40@host:81", "http://host:81"},
           {"wss://host:443", "wss://host"},
           {"ws://host:443", "ws://host:443"},
           {"https://bücher.Ví-Dụ.vn", "https://xn--bcher-kva.xn--v-d-rma6749a.vn"},
           {"https://faß.de", "https://xn--fa-hia.de"},
           {"https://ＧＯ。vn", "https://go.vn"},
           {"https://*.example.com", "https://*.example.com"},
           {"https://-a-.b_c..d.", "https://-a-.b_c..d."},
           {"http://0x7f.1", "http://127.0.0.1"},
           {"http://0177.0.0.01.", "http://127.0.0.1"},
           {"http://2130706433", "http://127.0.0.1"},
           {"http://%31%32%37.1", "http://127.0.0.1"},
           {"http://[::1]:443", "http://[::1]:443"},
           {"https://[::1]:443", "https://[::1]"},
           {"http://[1:0:0:2:0:0:0:3]", "http://[1:0:0:2::3]"},
           {"http://[::FFFF:192.0.2.1]", "http://[::ffff:c000:201]"},
       }) {
    const auto url = parse_url(text);
    ASSERT_TRUE(url) << text;
    EXPECT_EQ(url->origin(), origin) << text;
  }
}

TEST(Url, tells_whether_it_leads_to_this_machine) {
  for (const auto text : {"http://localhost:3000", "https://tsa.LOCALHOST", "http://127.1", "http://[0::1]/"})
    EXPECT_TRUE(parse_url(text)->leads_to_this_machine()) << text;
  for (const auto text : {"http://localhost.example", "http://notlocalhost", "http://127.0.0.1.example",
                          "http://192.168.127.1", "http://[::2]"})
    EXPECT_FALSE(parse_url(text)->leads_to_this_machine()) << text;
}

TEST(Url, refuses_what_browsers_refuse) {
  for (const auto text : {"",
                          "null",
                          "host",
                          "//host",
                          "http://",
                          "http:///",
                          "http://@",
                          "http://u@/",
                          "http://a b",
                          "http://a%00b",
                          "http://a%25",
                          "http://a<b",
                          "http://host:65536",
                          "http://host:8a",
                          "http://256.1.1.1",
                          "http://1.2.3.4.5",
                          "http://1.2.3.09",
                          "http://[::1",
                          "http://[::1]x",
                          "http://[1::2::3]",
                          "http://[1:2:3:4:5:6:7]",
                          "http://[::1.2.3]",
                          "http://xn--a",
                          "http://\xFF"})
    EXPECT_FALSE(parse_url(text)) << text;
}

TEST(Url, keeps_its_parts_apart) {
  const auto url = parse_url("https://ng:a@b@Host:8443/a/./b/%2E%2e/c d?q=' é#");
  ASSERT_TRUE(url);
  EXPECT_EQ(url->username, "ng");
  EXPECT_EQ(url->password, "a%40b");
  EXPECT_TRUE(url->has_credentials);
  EXPECT_EQ(url->effective_port(), 8443);
  EXPECT_EQ(url->path, "/a/c%20d");
  EXPECT_EQ(url->query, "q=%27%20%C3%A9");
  EXPECT_EQ(url->fragment, "");  // there, though empty
  EXPECT_EQ(url->text(), "https://ng:a%40b@host:8443/a/c%20d?q=%27%20%C3%A9#");

  EXPECT_FALSE(parse_url("http://@host")->has_credentials);
  EXPECT_EQ(parse_url("https://host?")->path, "/");
  EXPECT_EQ(parse_url("https://host?")->query, "");
  EXPECT_EQ(parse_url("File:///etc/passwd")->scheme, "file");
  EXPECT_FALSE(parse_url("file:///etc/passwd")->has_web_scheme());
}

TEST(Url, takes_only_whole_dot_segments_as_folders) {
  for (const auto& [path, expected] : Pairs{
           {"/a/./b", "/a/b"},
           {"/a/%2E./%2e/b", "/b"},
           {"/a/b/%2e%2E", "/a/"},
           {"/a/b/.", "/a/b/"},
           {"/..//..", "/"},
           {"/a//../b", "/a/b"},
           {"/a/.../%2e%2e%2E/b", "/a/.../%2e%2e%2E/b"},
           {"/a/..b/%2e%2ea/%2/%2e%", "/a/..b/%2e%2ea/%2/%2e%"},
       })
    EXPECT_EQ(parse_url("https://host" + std::string(path)).value().path, expected) << path;
}

// Looking for dots in all of it would take many minutes.
TEST(Url, reads_a_long_folder_that_is_written_as_dots) {
  std::string folder;
  for (int i = 0; i < 5'000'000; ++i) folder += "%2e";
  EXPECT_EQ(parse_url("https://host/" + folder).value().path.size(), 1 + folder.size());
}

// Putting the marks of a long one into order would take minutes.
TEST(Url, reads_international_names_that_can_be_looked_up) {
  const auto host = [](int labels) {
    std::string text = "http://";
    for (int i = 0; i < labels; ++i) text += "é.";
    return text;
  };
  EXPECT_TRUE(parse_url(host(100)));
  EXPECT_FALSE(parse_url(host(2000)));
  EXPECT_TRUE(parse_url("http://" + std::string(5000, 'a')));
}

TEST(Url, joins_links_like_a_page) {
  const auto base = parse_url("https://u@host:81/api/app/?q#f");
  ASSERT_TRUE(base);
  for (const auto& [link, expected] : Pairs{
           {"list/all?page=2", "https://u@host:81/api/app/list/all?page=2"},
           {"../x", "https://u@host:81/api/x"},
           {"../../../..", "https://u@host:81/"},
           {"/start", "https://u@host:81/start"},
           {"", "https://u@host:81/api/app/?q"},
           {"?r", "https://u@host:81/api/app/?r"},
           {"//other.example/x", "https://other.example/x"},
           {"\\\\other.example", "https://other.example/"},
           {"https:x", "https://u@host:81/api/app/x"},
           {"http:x", "http://x/"},
       })
    EXPECT_EQ(join_url(*base, link).value().text(), expected) << link;
  EXPECT_FALSE(join_url(*base, "//"));
}

TEST(PercentEncoding, leaves_a_stray_percent_sign) {
  EXPECT_EQ(percent_decode("T%E1%BB%9D%20khai%zz%4"), "Tờ khai%zz%4");
}

}  // namespace
}  // namespace vezuz_izev
