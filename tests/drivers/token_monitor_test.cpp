#include "drivers/token_monitor.hpp"

#include <gmock/gmock.h>

#include <deque>

#include "drivers/driver_adapter.hpp"
#include "tests/drivers/played_readers.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::SoftwareCard;
using OtherProgram = testing::PlayedReaders::OtherProgram;
using Phase = TokenMonitorStatus::Phase;

class TokenMonitorTest : public ::testing::Test {
 protected:
  TokenMonitorTest() {
    DriverRegistry registry({readers.road()});
    registry.append({"viri", [](const Certificate&) { return true; }});
    const WallClock clock = [this] {
      const UtcTime time = standing_time;
      return time == UtcTime() ? system_time() : time;
    };
    tokens = {inventory, std::make_shared<DriverAdapter>(std::move(registry), clock), clock};
    readers.insert("1", card);
  }
  ~TokenMonitorTest() override {
    stop_token_monitor(*monitor);
    for (std::thread& thread : threads) thread.join();
  }

  void start() {
    threads.emplace_back(run_token_certificate_refresh, tokens, monitor);
    threads.emplace_back(run_token_presence_supervisor, tokens, monitor, false);
  }

  bool wait_until(Phase phase, std::size_t token_count) {
    std::unique_lock lock(monitor->mutex);
    return monitor->changed.wait_for(lock, 1min, [&] {
      return monitor->status.phase == phase &&
             snapshot_local_tokens(inventory->token_registry).size() == token_count;
    });
  }

  SoftwareCard& card_of(const char* company, std::chrono::seconds end, int key) {
    const auto identity = testing::make_identity({.common_name = company, .valid_until = end}, key);
    return cards.emplace_back(std::vector<testing::HeldIdentity>{{identity}}, "12345678");
  }

  // Two certificates end in two seconds, and one of them has been renewed meanwhile.
  void start_shortly_before_an_end() {
    for (const int key : {2, 3, 4}) testing::make_identity({}, key);  // which takes its time
    standing_time = system_time();                                    // and so may the first look
    readers.insert("2", card_of("An Phát", 2s, 3));
    readers.insert("3", card_of("Bình Minh", 2s, 4));
    start();
    ASSERT_TRUE(wait_until(Phase::ready, 3));
    readers.renew("3", card_of("Bình Minh", 24h, 2));
  }

  void expect_notice_after_end(std::size_t token_count) {
    EXPECT_TRUE(wait_until(Phase::failed, token_count));
    const std::string notice = token_monitor_status(*monitor).error;
    EXPECT_THAT(notice, HasSubstr("An Phát"));
    EXPECT_THAT(notice, Not(HasSubstr("Bình Minh")));
  }

  std::atomic<UtcTime> standing_time = UtcTime();  // none: it passes
  SoftwareCard card{{{testing::make_identity({}, 0)}}, "12345678"};
  SoftwareCard other_card{{{testing::make_identity({}, 1)}}, "12345678"};
  std::deque<SoftwareCard> cards;  // that a test adds
  testing::PlayedReaders readers;
  std::shared_ptr<TokenInventory> inventory = std::make_shared<TokenInventory>();
  TokenSource tokens;
  std::shared_ptr<TokenMonitorShared> monitor = std::make_shared<TokenMonitorShared>();
  std::vector<std::thread> threads;
};

TEST_F(TokenMonitorTest, looks_again_until_another_program_lets_go_of_the_token) {
  readers.insert("2", other_card);
  readers.let("2", OtherProgram::alone_with_the_card);
  start();
  EXPECT_TRUE(wait_until(Phase::failed, 1));
  readers.let("2", OtherProgram::absent);
  EXPECT_TRUE(wait_until(Phase::ready, 2));
}

TEST_F(TokenMonitorTest, notices_each_change_and_reads_only_what_is_new) {
  card.set_faults({.in_answer = [this, begun = false](const auto&, auto&) mutable {
    const bool is_first_answer = !std::exchange(begun, true);
    if (is_first_answer) readers.insert("2", other_card);
  }});
  start();
  EXPECT_TRUE(wait_until(Phase::ready, 2));
  readers.remove("2");
  EXPECT_TRUE(wait_until(Phase::ready, 1));
  EXPECT_EQ(card.tally().channels, 1);

  const auto generation = inventory->token_registry.generation;
  std::this_thread::sleep_for(700ms);
  EXPECT_EQ(inventory->token_registry.generation, generation) << "nothing has changed";
}

// While the tokens stay in, and nobody asks for anything.
TEST_F(TokenMonitorTest, tells_whose_certificate_has_ended_and_finds_a_renewed_one) {
  start_shortly_before_an_end();
  standing_time = UtcTime();
  expect_notice_after_end(2);
}

TEST_F(TokenMonitorTest, finds_a_renewed_certificate_also_when_the_old_one_ends_during_a_look) {
  start_shortly_before_an_end();
  other_card.set_faults({.in_answer = [this](const auto&, auto&) { standing_time = system_time() + 1min; }});
  readers.insert("4", other_card);
  expect_notice_after_end(3);
}

// A program that has logged in asks every second whether its token is still there.
TEST_F(TokenMonitorTest, keeps_a_token_on_the_list_while_another_is_read) {
  start();
  ASSERT_TRUE(wait_until(Phase::ready, 1));
  const auto known = snapshot_local_tokens(inventory->token_registry);
  inventory->pin_cache.entries[known.front().token_id] = {known.front().certificate_fingerprint, {}, 1};

  std::atomic<bool> may_answer = false;
  other_card.set_faults({.in_answer = [&](const auto&, auto&) { may_answer.wait(false); }});
  readers.insert("2", other_card);
  EXPECT_TRUE(wait_until(Phase::detecting, 1));
  EXPECT_EQ(snapshot_local_tokens(inventory->token_registry), known);
  EXPECT_FALSE(inventory->token_registry.stored_at);
  EXPECT_EQ(inventory->pin_cache.entries.size(), 1);

  may_answer = true;
  may_answer.notify_all();
  EXPECT_TRUE(wait_until(Phase::ready, 2));
  EXPECT_TRUE(inventory->token_registry.stored_at);
}

TEST(TokenMonitorStatus, shows_no_older_news_and_none_after_it_was_stopped) {
  TokenMonitorShared monitor;
  const auto shown_after = [&](std::uint64_t generation, Phase phase) {
    publish_token_status(monitor, generation, {phase});
    return token_monitor_status(monitor).phase;
  };
  EXPECT_EQ(shown_after(3, Phase::detecting), Phase::detecting);
  EXPECT_EQ(shown_after(2, Phase::ready), Phase::detecting);
  EXPECT_EQ(shown_after(3, Phase::ready), Phase::ready);
  stop_token_monitor(monitor);
  EXPECT_EQ(shown_after(4, Phase::failed), Phase::ready);
}

}  // namespace
}  // namespace vezuz_izev
