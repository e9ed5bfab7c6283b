#include "dialect/document_work.hpp"

#include <gtest/gtest.h>

#include <future>

#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

TEST(DocumentWork, takes_large_documents_one_at_a_time_also_when_their_page_has_left) {
  constexpr std::size_t LARGE = 1 << 20;
  std::atomic<int> begun = 0;
  Runtime runtime;
  std::promise<void> may_end;
  const auto work = [&begun, ended = may_end.get_future().share()] {
    ++begun;
    ended.wait();
  };

  TaskHandle first = runtime.spawn(work_on_document(LARGE, work));
  ASSERT_TRUE(testing::wait_until([&] { return begun == 1; }));
  first.cancel();
  runtime.spawn(work_on_document(LARGE, work));
  EXPECT_EQ(runtime.run(work_on_document(100, [] { return "small"; })), std::string("small"));
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(begun, 1);

  may_end.set_value();
  EXPECT_TRUE(testing::wait_until([&] { return begun == 2; }));
}

}  // namespace
}  // namespace vezuz_izev
