#include "startup/endpoints.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "net/client.hpp"
#include "remote/remote.hpp"
#include "services/services.hpp"
#include "tests/support/home.hpp"
#include "tests/support/private_network.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

// A port that was free a moment ago.
std::uint16_t free_port() {
  return BoundSocket::open("127.0.0.1", 0)->port();
}

TEST(Listeners, take_every_free_address_of_every_port) {
  const std::vector<std::uint16_t> ports{free_port(), free_port()};
  const auto neighbour = BoundSocket::open("127.0.0.1", ports[0]);
  const auto sockets = bind_every_free_address("VNPT", ports);
  ASSERT_TRUE(sockets) << sockets.error().message;
  const bool ipv6_here = BoundSocket::open("::1", 0).has_value();
  EXPECT_EQ(sockets->size(), ipv6_here ? 3 : 1);

  EXPECT_EQ(bind_every_free_address("VNPT", ports).error().code, "address_in_use");
  EXPECT_EQ(bind_every_free_address("VNPT", {}).error().message, "at least one VNPT port is required");
}

TEST(Listeners, take_the_first_free_port_alone) {
  const std::vector<std::uint16_t> ports{free_port(), free_port(), free_port()};
  const auto neighbour = BoundSocket::open("127.0.0.1", ports[0]);
  const auto sockets = bind_first_free_port("VIRI legacy", ports);
  ASSERT_TRUE(sockets) << sockets.error().message;
  ASSERT_EQ(sockets->size(), 1);
  EXPECT_EQ(sockets->front().port(), ports[1]);
  EXPECT_TRUE(BoundSocket::open("127.0.0.1", ports[2]));
}

// Three endpoints: one that starts, one whose port is taken, and one that fails in the way the test wants.
struct PlayedEndpoints {
  const std::uint16_t working_port = free_port(), taken_port = free_port();
  const Result<BoundSocket> neighbour = BoundSocket::open("127.0.0.1", taken_port);

  EndpointTable table(TakenPort when_taken, bool with_failing) const {
    const auto plain = [](auto&) { return ListenerRules{}; };
    const auto failing = [](auto&) -> Result<ListenerRules> {
      return failure("socket_failed", "Too many open files");
    };
    return {{{.ports = {working_port}, .rules = plain},
             {.ports = {taken_port},
              .rules = plain,
              .failure_prefix = "could not own the port: ",
              .taken_port = when_taken},
             {.ports = {working_port},
              .rules = failing,
              .failure_prefix = "could not start: ",
              .wanted = with_failing}}};
  }
};

bool is_served(std::uint16_t port) {
  return !BoundSocket::open("127.0.0.1", port);
}

TEST(Endpoints, without_their_port_stay_off_while_the_others_serve_until_they_are_stopped) {
  const PlayedEndpoints played;
  Runtime runtime;
  Endpoints endpoints(played.table(TakenPort::passed_over, false));
  EXPECT_TRUE(runtime.run(endpoints.start()));
  EXPECT_TRUE(is_served(played.working_port));
  runtime.run(endpoints.stop());
  EXPECT_FALSE(is_served(played.working_port));
}

TEST(Endpoints, a_fatal_failure_stops_what_had_started) {
  for (const auto& [when_taken, with_failing, message] :
       {std::tuple{TakenPort::fatal, false, "could not own the port: Address already in use"},
        {TakenPort::passed_over, true, "could not start: Too many open files"}}) {
    const PlayedEndpoints played;
    Runtime runtime;
    Endpoints endpoints(played.table(when_taken, with_failing));
    EXPECT_EQ(runtime.run(endpoints.start()).error(), message);
    EXPECT_FALSE(is_served(played.working_port));
  }
}

class RealEndpoints : public testing::HomeTest {
 protected:
  const bool is_private = testing::enter_private_network();  // most of the ports are fixed
  void SetUp() override {
    if (!is_private) GTEST_SKIP() << "no private network here";
  }

  auto start() {
    endpoints.emplace(endpoint_table({config, service, sharing}));
    return runtime.run(endpoints->start());
  }

  AppConfig config{.state_path = home / "client.sqlite", .api_port = free_port(), .pkcs11_port = free_port()};
  std::shared_ptr<SigningService> service = std::make_shared<SigningService>();
  std::shared_ptr<RemoteSharingState> sharing = std::make_shared<RemoteSharingState>(nullptr);
  Runtime runtime;
  std::optional<Endpoints> endpoints;
};

// Whoever holds that port would be sent every program's login.
TEST_F(RealEndpoints, do_not_start_without_the_bridges_port_unless_the_bridge_is_unwanted) {
  const auto squatter = BoundSocket::open("127.0.0.1", config.pkcs11_port);
  EXPECT_EQ(start().error(), "could not exclusively own the PKCS#11 bridge port: Address already in use");
  EXPECT_FALSE(is_served(config.api_port));

  config.pkcs11_enabled = false;
  EXPECT_TRUE(start());
}

TEST_F(RealEndpoints, whoever_asks_for_ecus_hears_that_it_is_not_to_be_had) {
  config.ecus_enabled = true;
  EXPECT_EQ(start().error(),
            "could not start ECUS WCF compatibility endpoint: "
            "ECUS WCF compatibility is available only on Windows");
  EXPECT_FALSE(is_served(config.api_port));
  EXPECT_FALSE(is_served(config.pkcs11_port));
}

TEST_F(RealEndpoints, keep_paired_websites_apart_from_strangers) {
  service->store = SignerStore::open(config.state_path).value();
  ASSERT_TRUE(service->store->record_website_pairing("https://paired.vn"));
  ASSERT_TRUE(start());

  std::promise<void> may_end;
  runtime.spawn(run_blocking([ended = may_end.get_future().share()] { ended.wait(); }));
  const auto is_answered = [](const char* header, const char* website, Milliseconds limit) {
    return fetch_now({.method = "POST",
                      .url = fmt::format("http://127.0.0.1:{}/v1/sign", XML_SIGNER_PORT),
                      .headers = {{"Content-Type", "application/json"}, {header, website}},
                      .body = "?",
                      .total_limit = limit})
        .has_value();
  };
  EXPECT_FALSE(is_answered("Origin", "https://stranger.vn", 200ms));
  for (const char* header : {"Origin", "X-Signer-Origin"})
    EXPECT_TRUE(is_answered(header, "https://paired.vn", 1min)) << header;
  may_end.set_value();
}

TEST(RequiredPorts, are_those_of_the_wanted_endpoints) {
  using Ports = std::set<std::uint16_t>;
  const auto ports = [](AppConfig config) { return Endpoints(endpoint_table({config})).required_ports(); };
  EXPECT_EQ(ports({.localhost_tls = LocalhostTlsPair()}),
            (Ports{4000,  4001,  4002,  4003,  4433,  7889,  8768,  11984, 11985, 12680,
                   12681, 12683, 16080, 19898, 20001, 20002, 20003, 20005, 27015, 32001}));
  EXPECT_EQ(ports({.viri_legacy_ports = {20001},
                   .api_port = 1,
                   .dichvucong_enabled = false,
                   .ct_hub_enabled = false,
                   .pkcs11_enabled = false,
                   .ecus_enabled = true}),
            (Ports{1, 7889, 16080, 19898, 20001, 20002, 20005, 20006}));
}

TEST_F(RealEndpoints, require_no_spare_port_behind_the_one_that_answers) {
  const auto neighbour = BoundSocket::open("127.0.0.1", 11984);
  ASSERT_TRUE(start());
  const auto required = endpoints->required_ports();
  EXPECT_TRUE(required.contains(11984));
  EXPECT_TRUE(required.contains(11985));
  EXPECT_FALSE(required.contains(12680));
}

}  // namespace
}  // namespace vezuz_izev
