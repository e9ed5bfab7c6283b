#include <gtest/gtest.h>

#include "async/async.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

TEST(Events, the_one_named_first_wins) {
  Runtime runtime;
  Event cancelled, answered;
  answered.fire();
  cancelled.fire();
  EXPECT_EQ(runtime.run(first_of(cancelled, answered)), 0u);
}

TEST(Events, wake_a_task_from_another_thread) {
  Runtime runtime;
  Event cancelled, answered;
  auto first = std::async(std::launch::async, [&] { return runtime.run(first_of(cancelled, answered)); });
  answered.fire();
  EXPECT_EQ(first.get(), 1u);
}

TEST(BlockingCalls, return_values_and_exceptions) {
  Runtime runtime;
  EXPECT_EQ(runtime.run(run_blocking([] { return 7; })), 7);
  EXPECT_THROW(runtime.run(run_blocking([]() -> int { throw std::runtime_error("broken"); })), std::runtime_error);
}

// A guard as the signing flows have it: what must happen on every way out stands in a destructor.
struct Row {
  std::promise<void>& closed;
  ~Row() { closed.set_value(); }
};

Task<> wait_for_ever(std::promise<void>& closed) {
  Row row{closed};
  Event never;
  co_await never.wait();
}

TEST(Tasks, unwind_when_the_peer_leaves) {
  Runtime runtime;
  std::promise<void> closed;
  auto handle = runtime.spawn(wait_for_ever(closed));
  handle.cancel();
  EXPECT_EQ(closed.get_future().wait_for(2s), std::future_status::ready);
}

TEST(Tasks, unwind_when_the_runtime_ends) {
  std::promise<void> closed;
  {
    Runtime runtime;
    runtime.spawn(wait_for_ever(closed));
    runtime.run(sleep_for(10ms));
  }
  EXPECT_EQ(closed.get_future().wait_for(0s), std::future_status::ready);
}

TEST(Tasks, that_ignore_the_signal_are_cancelled_after_the_patience) {
  Runtime runtime;
  std::promise<void> closed;
  auto handle = runtime.spawn(wait_for_ever(closed));
  CancellationSignal signal;
  runtime.run(handle.stop(signal, 20ms));
  EXPECT_TRUE(handle.finished().fired());
}

TEST(OneShots, end_when_the_sender_goes_without_a_word) {
  Runtime runtime;
  auto [sender, receiver] = OneShot<int>::make();
  { auto gone = std::move(sender); }
  EXPECT_EQ(runtime.run(receiver.receive()), std::nullopt);
}

}  // namespace
}  // namespace vezuz_izev
