#include "net/memory_return.hpp"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

long resident_megabytes() {
  long all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * sysconf(_SC_PAGESIZE) >> 20;
}

TEST(FreeMemory, goes_back_to_the_system_from_between_used_blocks) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
  GTEST_SKIP() << "a sanitizer has its own allocator";
#endif
  std::vector<std::string> blocks(4000, std::string(30'000, 'x'));
  for (std::size_t i = 0; i < blocks.size(); ++i)
    if (i % 100 != 99) std::string().swap(blocks[i]);
  const long before = resident_megabytes();
  return_free_memory_soon();
  EXPECT_TRUE(testing::wait_until([&] { return resident_megabytes() < before - 80; }));
}

}  // namespace
}  // namespace vezuz_izev
