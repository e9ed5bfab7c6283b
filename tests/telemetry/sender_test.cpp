#include <gmock/gmock.h>

#include <future>

#include "foundation/json.hpp"
#include "telemetry/telemetry.hpp"
#include "tests/support/home.hpp"
#include "tests/support/stand_in.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using namespace testing;
using ::testing::UnorderedElementsAre;

class TelemetrySending : public HomeTest {
 protected:
  void SetUp() override {
    if (!StandIn::is_possible()) GTEST_SKIP() << "no private network here";
    set("VEZUZ_IZEV_TELEMETRY_DISABLED", std::nullopt);
    service.emplace("telemetry.zarvo.example", std::vector{post("/v1/events", HttpResponse{.status = 204})});
  }
  ~TelemetrySending() override { set_telemetry_sender(nullptr); }

  // "<event> <installation>" of each, once that many have come.
  std::vector<std::string> heard(std::size_t count) {
    EXPECT_TRUE(wait_until([&] { return service->requests().size() >= count; }));
    std::vector<std::string> events;
    for (const HttpRequest& request : service->requests()) {
      const Json event = parse_json(request.body).value();
      events.push_back(*event.find("event")->text() + " " + *event.find("installationId")->text());
    }
    return events;
  }

  std::optional<StandIn> service;
  const fs::path state = home / "state/client.sqlite";
  const fs::path id_file = home / "state/telemetry-installation-id";
  const std::string known_id = "0f8fad5b-d9cb-469f-a165-70867728950e";
};

TEST_F(TelemetrySending, tells_of_an_installation_once_and_of_every_start) {
  write(id_file, "no identifier");
  start_telemetry(state);
  start_telemetry(state);
  const std::string id = read(id_file);
  EXPECT_EQ(id.size(), 36);
  EXPECT_EQ(fs::status(id_file).permissions(), fs::perms(0600));
  EXPECT_THAT(heard(3),
              UnorderedElementsAre("app_installed " + id, "app_started " + id, "app_started " + id));
}

TEST_F(TelemetrySending, writes_members_in_their_order_and_caps_the_numbers) {
  const std::string as_found = "{0F8FAD5B-D9CB-469F-A165-70867728950E}\n";
  write(id_file, as_found);
  start_telemetry(state);
  heard(1);
  send_telemetry_event({.event = "signing_failed",
                        .operation = "pdf",
                        .error_code = "pin_incorrect",
                        .token_type = "viri",
                        .origin = "https://a.example",
                        .token_count = 100,
                        .item_count = 1000,
                        .duration = std::chrono::days(2)});
  ASSERT_EQ(heard(2).size(), 2);

  const HttpRequest request = service->requests().back();
  EXPECT_EQ(request.body,
            R"({"schemaVersion":1,"event":"signing_failed","installationId":")" + known_id +
                R"(","buildVersion":"2026.08.02.070000","os":"linux","arch":"x86_64","operation":"pdf",)"
                R"("errorCode":"pin_incorrect","tokenType":"viri","origin":"https://a.example",)"
                R"("tokenCount":64,"itemCount":256,"durationMs":86400000})");
  EXPECT_EQ(request.local_port, 443);
  EXPECT_EQ(request.headers.first("user-agent"), "vezuz-izev/0.1.0");
  EXPECT_EQ(request.headers.first("content-type"), "application/json");
  EXPECT_EQ(read(id_file), as_found);
}

TEST_F(TelemetrySending, stays_off_when_told_so_or_without_a_place_for_its_identifier) {
  int events = 0;
  set_telemetry_sender([&](const TelemetryEvent&) { ++events; });
  write(home / "file", "");
  start_telemetry(home / "file/client.sqlite");
  for (const char* value : {" TRUE ", "1", "Yes"}) {
    set("VEZUZ_IZEV_TELEMETRY_DISABLED", value);
    start_telemetry(state);
  }
  send_telemetry_event({});
  EXPECT_EQ(events, 1) << "the sender is still the test's own";
  EXPECT_FALSE(fs::exists(id_file));

  set("VEZUZ_IZEV_TELEMETRY_DISABLED", "on");
  start_telemetry(state);
  EXPECT_EQ(heard(2).size(), 2);
}

TEST_F(TelemetrySending, spends_few_threads_on_a_flood_while_the_service_is_silent) {
  const auto threads = [] { return std::ranges::distance(fs::directory_iterator("/proc/self/task")); };
  std::promise<void> end_of_silence;
  service.emplace(
      "telemetry.zarvo.example",
      std::vector{post("/v1/events", [ended = end_of_silence.get_future().share()](const HttpRequest&) {
        ended.wait();
        return HttpResponse{};
      })});
  const auto before = threads();
  start_telemetry(state);
  for (int i = 0; i < 500; ++i) send_telemetry_event({.event = "signing_requested"});
  EXPECT_LT(threads(), before + 100);  // a name's look-up has a thread too
  end_of_silence.set_value();
  EXPECT_TRUE(wait_until([&] { return threads() <= before; }));
}

TEST_F(TelemetrySending, reports_a_busy_minute_and_cuts_off_a_flood) {
  write(id_file, known_id);
  std::atomic<SteadyTime> now = steady_time();
  start_telemetry(state, [&] { return now.load(); });
  const auto send_some = [] {  // fewer than may be under way
    for (int i = 0; i < 16; ++i) send_telemetry_event({.event = "signing_requested"});
  };
  for (std::size_t sent = 1; sent < 200; sent += 16) {
    heard(sent);
    send_some();
  }
  for (int i = 0; i < 100; ++i) {
    send_some();
    std::this_thread::sleep_for(10ms);
  }
  now = now.load() + 1min;
  send_telemetry_event({.event = "next_minute"});
  EXPECT_TRUE(wait_until([&] { return service->requests().back().body.contains("next_minute"); }));
  EXPECT_LT(service->requests().size(), 300);
}

}  // namespace
}  // namespace vezuz_izev
