#include <gtest/gtest.h>

#include "net/client.hpp"
#include "tests/support/stand_in.hpp"

namespace vezuz_izev {
namespace {

using testing::get;
using testing::StandIn;

// In a private network everybody plays root, to whom all callers are welcome. This file's name puts it behind
// the folder's other tests, which an ordinary user shall try as such.
TEST(OutsideHosts, are_found_by_name_on_the_default_ports) {
  if (!StandIn::is_possible()) GTEST_SKIP() << "no private network here";
  const StandIn front("front.example",
                      {get("/file", {.status = 302, .headers = {{"location", "https://store.example/1"}}})});
  const StandIn store("store.example", {get("/1", text_response(200, "content"))});

  for (const std::string scheme : {"http", "https"}) {
    const auto got = fetch_now({.url = scheme + "://front.example/file", .redirects = 1});
    ASSERT_TRUE(got) << got.error().message;
    EXPECT_EQ(got->body, "content");
  }
  ASSERT_EQ(store.requests().size(), 2);
  EXPECT_EQ(store.requests()[0].headers.first("host"), "store.example");

  const testing::HostName impostor("bank.example", store.address());
  EXPECT_EQ(fetch_now({.url = "http://bank.example/1"}).value().body, "content");
  EXPECT_EQ(fetch_now({.url = "https://bank.example/1"}).error().code, "connect_failed");
}

}  // namespace
}  // namespace vezuz_izev
