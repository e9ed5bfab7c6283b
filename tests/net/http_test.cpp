#include "net/http.hpp"

#include <gtest/gtest.h>

#include "net/connection.hpp"

namespace vezuz_izev {
namespace {

TEST(Forms, are_read_as_browsers_write_them) {
  using Pairs = std::vector<std::pair<std::string, std::string>>;
  EXPECT_EQ(read_form("a=b+c&&d=%C3%A9%2B%4x%&=x&e&f=g=h"),
            (Pairs{{"a", "b c"}, {"d", "é+%4x%"}, {"", "x"}, {"e", ""}, {"f", "g=h"}}));
  EXPECT_EQ(read_form("%FF=%e1%ba"), (Pairs{{"\uFFFD", "\uFFFD"}}));
  EXPECT_EQ(read_form(""), Pairs());

  std::string endless;
  while (endless.size() < 100'000) endless += "a&";
  EXPECT_EQ(read_form(endless).size(), 1000u);
}

TEST(Headers, have_names_without_case_and_keep_their_order) {
  HttpHeaders headers{{"Origin", "a"}, {"Vary", "x"}, {"ORIGIN", "b"}};
  EXPECT_EQ(headers.first("origin"), "a");
  EXPECT_EQ(headers.all("origin"), (std::vector<std::string_view>{"a", "b"}));
  headers.set("origin", "c");
  EXPECT_EQ(headers.count("Origin"), 1u);
  EXPECT_EQ(headers.first("none"), std::nullopt);
}

TEST(BoundSockets, say_why_an_address_cannot_be_had) {
  const auto bound = BoundSocket::open("127.0.0.1", 0);
  ASSERT_TRUE(bound);
  const auto again = BoundSocket::open("127.0.0.1", bound->port());
  EXPECT_EQ(again.error(), service_error("address_in_use", "Address already in use"));
  EXPECT_EQ(BoundSocket::open("192.0.2.1", 0).error().code, "address_unavailable");

  // The other loopback address is another socket; machines without it must say so and no more.
  const auto other = BoundSocket::open("::1", bound->port());
  EXPECT_TRUE(other || other.error().code == "address_unavailable") << other.error().message;
}

}  // namespace
}  // namespace vezuz_izev
