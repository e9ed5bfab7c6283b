#include <gtest/gtest.h>

#include <csignal>
#include <thread>

#include "async/async.hpp"
#include "tests/support/waiting.hpp"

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

Task<> tell_first(Event& cancelled, Event& answered, std::promise<std::size_t>& first) {
  first.set_value(co_await first_of(cancelled, answered));
}

TEST(Events, wake_a_task_from_another_thread) {
  Event cancelled, answered;
  std::promise<std::size_t> first;
  Runtime runtime(1);  // which begins its tasks in their order
  runtime.spawn(tell_first(cancelled, answered, first));
  runtime.run(sleep_for(10ms));
  answered.fire();
  auto woken = first.get_future();
  ASSERT_EQ(woken.wait_for(30s), std::future_status::ready);
  EXPECT_EQ(woken.get(), 1u);
}

TEST(BlockingCalls, return_values_and_exceptions) {
  Runtime runtime;
  EXPECT_EQ(runtime.run(run_blocking([] { return 7; })), 7);
  EXPECT_THROW(runtime.run(run_blocking([]() -> int { throw std::runtime_error("broken"); })),
               std::runtime_error);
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
  EXPECT_EQ(closed.get_future().wait_for(30s), std::future_status::ready);
}

TEST(Tasks, unwind_when_the_runtime_ends) {
  std::promise<void> closed;
  {
    Runtime runtime(1);  // which begins its tasks in their order
    runtime.spawn(wait_for_ever(closed));
    runtime.run(sleep_for(10ms));
  }
  EXPECT_EQ(closed.get_future().wait_for(0s), std::future_status::ready);
}

struct StartsTaskWhenLeaving {
  asio::any_io_executor executor;
  std::promise<void>& closed;
  ~StartsTaskWhenLeaving() { spawn(executor, wait_for_ever(closed)); }
};

Task<> leave_with_a_task(std::promise<void>& closed) {
  const auto executor = co_await asio::this_coro::executor;
  StartsTaskWhenLeaving guard{executor, closed};
  Event never;
  co_await never.wait();
}

TEST(Tasks, do_not_start_while_the_runtime_ends) {
  std::promise<void> closed;
  {
    Runtime runtime(1);
    runtime.spawn(leave_with_a_task(closed));
    runtime.run(sleep_for(10ms));
  }
  EXPECT_EQ(closed.get_future().wait_for(0s), std::future_status::timeout);
}

// Tasks, timers, blocking calls and events of other threads, all under way when the runtime goes.
TEST(Tasks, of_every_kind_survive_the_end_of_the_runtime) {
  for (int round = 0; round < 10; ++round) {
    auto rung = std::make_shared<Event>();
    std::atomic<bool> over = false;
    std::thread ringer([&] {
      while (!over) rung->fire();
    });
    {
      Runtime runtime;
      for (int i = 0; i < 50; ++i) {
        runtime.spawn([](std::shared_ptr<Event> rung) -> Task<> {
          while (true) {
            const auto executor = co_await asio::this_coro::executor;
            Deadline deadline(executor, 100us);
            Event never;
            co_await first_of(never, deadline.passed());
            co_await run_blocking([] { std::this_thread::yield(); });
            co_await rung->wait();
          }
        }(rung));
      }
      runtime.run(sleep_for(2ms));
    }
    over = true;
    ringer.join();
  }
}

Task<> start_others() {
  const auto executor = runtime_of(co_await asio::this_coro::executor);
  const auto wait = []() -> Task<> {
    Event never;
    co_await never.wait();
  };
  while (true) {
    for (int i = 0; i < 20; ++i) spawn(executor, wait());
    co_await sleep_for(10us);
  }
}

TEST(Tasks, end_with_the_runtime_also_when_they_are_just_being_started) {
  for (int round = 0; round < 50; ++round) {
    Runtime runtime(4);
    for (int i = 0; i < 4; ++i) runtime.spawn(start_others());
    std::this_thread::sleep_for(std::chrono::microseconds(10 * round));
  }
}

TEST(Tasks, that_ignore_the_signal_are_cancelled_after_the_patience) {
  Runtime runtime;
  std::promise<void> closed;
  auto handle = runtime.spawn(wait_for_ever(closed));
  CancellationSignal signal;
  runtime.run(handle.stop(signal, 20ms));
  EXPECT_TRUE(handle.finished().fired());
}

Task<int> seven_after(std::chrono::nanoseconds wait) {
  co_await sleep_for(wait);
  co_return 7;
}

TEST(Limits, give_the_value_or_cancel_the_task) {
  Runtime runtime;
  EXPECT_EQ(runtime.run(with_limit(5s, seven_after(1ms))), 7);
  EXPECT_EQ(runtime.run(with_limit(1ms, seven_after(60s))), std::nullopt);
}

Task<int> fire_and_give_seven(Event& event) {
  event.fire();
  co_return 7;
}

Task<bool> wait_and_say(bool counts, Event& event, TaskHandle) {
  co_await event.wait();
  co_return counts;
}

TEST(Watchers, decide_on_a_value_that_comes_as_they_give_up) {
  Runtime runtime;
  for (const bool counts : {true, false}) {
    Event event;
    auto watcher = std::bind_front(wait_and_say, counts, std::ref(event));
    EXPECT_EQ(runtime.run(run_watched<int>(fire_and_give_seven(event), watcher)).has_value(), counts);
  }
}

// The child uses what its parent owns; the address sanitizer sees it when the parent goes first.
Task<> use_until_cancelled(std::vector<int>& owned, std::promise<void>& begun) {
  struct LastUse {
    std::vector<int>& owned;
    ~LastUse() { owned.push_back(1); }
  } last_use{owned};
  begun.set_value();
  Event never;
  co_await never.wait();
}

Task<> own_something(std::promise<void>& begun, std::promise<std::size_t>& uses) {
  std::vector<int> owned;
  struct Report {
    std::vector<int>& owned;
    std::promise<std::size_t>& uses;
    ~Report() { uses.set_value(owned.size()); }
  } report{owned, uses};
  co_await end_within(60s, use_until_cancelled(owned, begun));
}

TEST(Limits, end_the_child_before_its_cancelled_parent) {
  Runtime runtime;
  std::promise<void> begun;
  std::promise<std::size_t> uses;
  auto handle = runtime.spawn(own_something(begun, uses));
  begun.get_future().wait();
  handle.cancel();
  EXPECT_EQ(uses.get_future().get(), 1u);
}

TEST(OneShots, end_when_the_sender_goes_without_a_word) {
  Runtime runtime;
  auto [sender, receiver] = OneShot<int>::make();
  {
    auto gone = std::move(sender);
  }
  EXPECT_EQ(runtime.run(receiver.receive()), std::nullopt);
}

Task<> send_numbers(Channel<int>& channel, int count, std::atomic<int>& sent) {
  for (; sent < count; ++sent) co_await channel.send(sent);
  channel.close();
}

Task<int> count_in_order(Channel<int>& channel) {
  int expected = 0;
  while (const auto number = co_await channel.receive())
    if (*number == expected) ++expected;
  co_return expected;
}

TEST(Channels, keep_order_and_hold_the_sender_back) {
  Runtime runtime;
  Channel<int> channel(3);
  std::atomic<int> sent = 0;
  runtime.spawn(send_numbers(channel, 10'000, sent));
  EXPECT_TRUE(testing::wait_until([&] { return sent == 3; }));
  EXPECT_EQ(runtime.run(with_limit(5ms, channel.send(-1))), std::nullopt);
  EXPECT_EQ(runtime.run(count_in_order(channel)), 10'000);
  EXPECT_FALSE(runtime.run(channel.send(-1)));
}

TEST(BlockingPool, drops_a_queued_call_whose_caller_has_gone) {
  Runtime runtime(2, {.threads = 1});
  std::promise<void> begun, let_go;
  const auto hold_the_thread = [&] {
    begun.set_value();
    let_go.get_future().wait();
  };
  runtime.spawn(run_blocking(hold_the_thread, Line::none));
  begun.get_future().wait();
  std::atomic<bool> ran = false;
  EXPECT_FALSE(runtime.run(end_within(20ms, run_blocking([&] { ran = true; }, Line::none))));
  let_go.set_value();
  runtime.run(run_blocking([] {}, Line::none));
  EXPECT_FALSE(ran);
}

Task<> run_for_friend(std::function<void()> call, Line line = Line::computing) {
  trust(co_await asio::this_coro::executor);
  co_await run_blocking(std::move(call), line);
}

TEST(BlockingPool, computes_for_one_stranger_at_a_time_and_for_nobody_else_behind_them) {
  Runtime runtime;
  std::atomic<int> begun = 0;
  std::promise<void> may_end;
  const auto work = [&begun, ended = may_end.get_future().share()] {
    ++begun;
    ended.wait();
  };
  TaskHandle first = runtime.spawn(run_blocking(work));
  ASSERT_TRUE(testing::wait_until([&] { return begun == 1; }));
  first.cancel();  // the work goes on, and so does its turn
  runtime.spawn(run_blocking(work));
  EXPECT_FALSE(runtime.run(end_within(100ms, run_blocking([] {}))));
  EXPECT_EQ(begun, 1);

  runtime.run(run_for_friend([] {}));
  for (const Line line : {Line::peers, Line::none}) runtime.run(run_blocking([] {}, line));
  may_end.set_value();
  EXPECT_TRUE(testing::wait_until([&] { return begun == 2; }));
}

TEST(BlockingPool, keeps_threads_for_the_tokens_however_many_calls_wait) {
  Runtime runtime;
  std::promise<void> may_end;
  const auto wait = [ended = may_end.get_future().share()] { ended.wait(); };
  for (int i = 0; i < 100; ++i)
    for (const Line line : {Line::computing, Line::peers}) {
      runtime.spawn(run_blocking(wait, line));
      runtime.spawn(run_for_friend(wait, line));
    }
  std::this_thread::sleep_for(100ms);  // until every call has the thread that it will get
  runtime.run(run_blocking([] {}, Line::none));
  may_end.set_value();
}

TEST(BlockingPool, ends_work_that_nobody_waits_for) {
  Runtime runtime;
  const auto begin_endless_work = [&] {
    std::promise<void> begun;
    TaskHandle task = runtime.spawn(run_blocking([&] {
      begun.set_value();
      while (true) end_if_unwanted();
    }));
    begun.get_future().wait();
    return task;
  };
  begin_endless_work().cancel();
  begin_endless_work();  // it has its turn only once the first has ended, and goes with the runtime
}

TEST(BlockingPool, ends_idle_threads_and_starts_new_ones) {
  Runtime runtime(2, {.threads = 1, .idle_time = 10ms});
  for (int round = 0; round < 3; ++round) {
    const pid_t thread = runtime.run(run_blocking([] { return gettid(); }));
    EXPECT_TRUE(testing::wait_until([&] { return tgkill(getpid(), thread, 0) != 0; }));
  }
}

}  // namespace
}  // namespace vezuz_izev
