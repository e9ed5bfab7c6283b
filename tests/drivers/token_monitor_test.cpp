#include "drivers/token_monitor.hpp"

#include <gmock/gmock.h>

#include "drivers/driver_adapter.hpp"
#include "tests/drivers/scripted_driver.hpp"
#include "tests/support/identity.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::ScriptedDriver;
using ::testing::SizeIs;
using Phase = TokenMonitorStatus::Phase;

std::vector<DriverCertificate> one_certificate() {
  static const auto identity = testing::make_identity();
  return {{.token_id = "viri:1", .certificate_der = identity.certificate.der()}};
}

// The thread "token-certificate-refresh" over a driver that does as it is told.
class CertificateRefreshTest : public ::testing::Test {
 protected:
  ~CertificateRefreshTest() override {
    stop_token_monitor(*monitor);
    if (thread.joinable()) thread.join();
  }

  void start(std::function<Result<std::vector<DriverCertificate>>(int reading)> list) {
    script->list = [this, list] { return list(++readings); };
    DriverRegistry registry;
    registry.append("viri", std::make_unique<ScriptedDriver>(script));
    tokens = {inventory, std::make_shared<DriverAdapter>(std::move(registry))};
    monitor->refresh_pending = true;
    monitor->request_repaint = [this] {
      std::lock_guard lock(monitor->mutex);
      shown.push_back(monitor->status);
    };
    thread = std::thread(run_token_certificate_refresh, tokens, monitor);
  }

  bool wait_until_ready() {
    std::unique_lock lock(monitor->mutex);
    return monitor->changed.wait_for(lock, 1min, [&] { return monitor->status.phase == Phase::ready; });
  }

  std::shared_ptr<ScriptedDriver::Script> script = std::make_shared<ScriptedDriver::Script>();
  std::shared_ptr<TokenInventory> inventory = std::make_shared<TokenInventory>();
  TokenSource tokens;
  std::shared_ptr<TokenMonitorShared> monitor = std::make_shared<TokenMonitorShared>();
  std::atomic<int> readings = 0;
  std::vector<TokenMonitorStatus> shown;
  std::thread thread;
};

TEST_F(CertificateRefreshTest, tries_again_and_tells_only_of_the_second_failure) {
  const auto before = std::chrono::steady_clock::now();
  start([](int reading) -> Result<std::vector<DriverCertificate>> {
    if (reading < 3) return failure("token_unavailable", "reading " + std::to_string(reading));
    return one_certificate();
  });
  ASSERT_TRUE(wait_until_ready());
  EXPECT_GE(std::chrono::steady_clock::now() - before, 1250ms);
  EXPECT_THAT(snapshot_local_tokens(inventory->token_registry), SizeIs(1));
  std::lock_guard lock(monitor->mutex);
  EXPECT_EQ(shown.front(), (TokenMonitorStatus{Phase::failed, "reading 2"}));
}

TEST_F(CertificateRefreshTest, reads_again_when_tokens_changed_meanwhile) {
  start([this](int reading) {
    if (reading == 1) invalidate_token_registry(*inventory);
    return one_certificate();
  });
  ASSERT_TRUE(wait_until_ready());
  EXPECT_EQ(readings, 2);
  EXPECT_THAT(snapshot_local_tokens(inventory->token_registry), SizeIs(1));
}

TEST_F(CertificateRefreshTest, is_asked_at_once_where_only_usb_is_watched) {
  start([](int) { return one_certificate(); });
  ASSERT_TRUE(wait_until_ready());
  std::thread supervisor(run_token_presence_supervisor, tokens, monitor, false);
  std::this_thread::sleep_for(700ms);
  EXPECT_EQ(readings, 2) << "and not again while nothing changes";
  stop_token_monitor(*monitor);
  supervisor.join();
}

TEST(TokenMonitor, shows_no_older_news_and_none_after_it_was_stopped) {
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
