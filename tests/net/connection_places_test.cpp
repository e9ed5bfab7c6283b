#include "net/connection_places.hpp"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <list>

#include "net/server.hpp"
#include "tests/support/raw_client.hpp"

namespace vezuz_izev {
namespace {

using testing::RawClient;

bool is_served(RawClient& client) {
  return client.send("GET / HTTP/1.1\r\n\r\n").read("\r\n\r\n").contains(" 404 ");
}

TEST(ConnectionPlaces, are_made_at_the_cost_of_the_oldest_on_the_most_crowded_port) {
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
  if (files.rlim_max < 3 * CONNECTION_PLACES) GTEST_SKIP() << "too few descriptors";

  Runtime runtime;
  const HttpServer quiet(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(), {});
  const HttpServer crowded(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(), {});
  RawClient bystander(quiet.port());
  ASSERT_TRUE(is_served(bystander));
  std::list<RawClient> crowd;
  while (crowd.size() < CONNECTION_PLACES) ASSERT_TRUE(is_served(crowd.emplace_back(crowded.port())));

  crowd.front().read("never");
  EXPECT_TRUE(crowd.front().closed());
  EXPECT_TRUE(is_served(*std::next(crowd.begin())));
  EXPECT_TRUE(is_served(bystander));
}

}  // namespace
}  // namespace vezuz_izev
