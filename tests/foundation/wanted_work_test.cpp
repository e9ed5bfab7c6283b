#include "foundation/wanted_work.hpp"

#include <gtest/gtest.h>

#include "foundation/json.hpp"
#include "foundation/xml.hpp"

namespace vezuz_izev {
namespace {

TEST(Readers, read_nothing_for_a_caller_who_has_gone) {
  std::stop_source caller;
  const WantedWork work(caller.get_token());
  EXPECT_TRUE(parse_json("[]"));
  EXPECT_TRUE(XmlReader("<a/>").next());
  caller.request_stop();
  EXPECT_THROW([[maybe_unused]] const auto json = parse_json("[]"), WorkUnwanted);
  EXPECT_THROW(XmlReader("<a/>").next(), WorkUnwanted);
}

}  // namespace
}  // namespace vezuz_izev
