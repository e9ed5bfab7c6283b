#include "startup/endpoints.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "net/client.hpp"
#include "net/kernel_sockets.hpp"
#include "remote/remote.hpp"
#include "services/services.hpp"
#include "tests/support/home.hpp"
#include "tests/support/private_network.hpp"
#include "tests/support/tls_files.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

// A port that was free a moment ago.
std::uint16_t free_port() {
  return BoundSocket::open("127.0.0.1", 0)->port();
}

// Where this process listens, a port once for each of its addresses.
using Ports = std::multiset<std::uint16_t>;
Ports own_ports() {
  Ports ports;
  const auto own = sockets_of("/proc/self");
  for (const auto& [socket, listener] : local_listeners())
    if (own.contains(socket)) ports.insert(listener.port);
  return ports;
}

class PortsOfOthers : public ::testing::Test {
  void SetUp() override {
    if (!testing::enter_private_network()) GTEST_SKIP() << "no private network here";
  }
};

TEST_F(PortsOfOthers, are_served_as_soon_as_an_endpoint_without_any_finds_them_free) {
  for (const auto& [listening, expected] :
       {std::pair{Listening::on_every_port, Ports{1001, 1001, 1002, 1002}},
        {Listening::on_first_free_port, Ports{1001, 1001, 1002}}}) {
    std::vector<BoundSocket> neighbours;
    for (const std::uint16_t port : {1001, 1002})
      neighbours.push_back(BoundSocket::open("127.0.0.1", port).value());
    Runtime runtime;
    Endpoints endpoints(
        {{{.ports = {1001, 1002}, .rules = [](auto&) { return ListenerRules{}; }, .listening = listening}}},
        10ms);
    ASSERT_TRUE(runtime.run(endpoints.start()));
    EXPECT_EQ(endpoints.taken_ports(), (std::set<std::uint16_t>{1001, 1002}));

    neighbours.clear();
    EXPECT_TRUE(testing::wait_until([&] { return own_ports() == expected; }));
    EXPECT_EQ(endpoints.taken_ports(), std::set<std::uint16_t>());
    runtime.run(endpoints.stop());
    EXPECT_EQ(own_ports(), Ports());
  }
}

// A program that starts anew lets go of its port for a moment.
TEST_F(PortsOfOthers, are_left_to_them_while_pages_find_us_on_another) {
  for (const Listening listening : {Listening::on_every_port, Listening::on_first_free_port}) {
    auto neighbour = std::make_unique<BoundSocket>(BoundSocket::open("127.0.0.1", 1001).value());
    Runtime runtime;
    EndpointHandle endpoint(runtime.executor(), {1001, 1002}, listening, {}, {}, {});
    std::ignore = endpoint.listen();
    EXPECT_EQ(own_ports(), (Ports{1001, 1001, 1002, 1002})) << "with the neighbour's";

    neighbour = nullptr;
    std::ignore = endpoint.listen();
    EXPECT_EQ(own_ports(), (Ports{1001, 1002, 1002}));
    runtime.run(endpoint.stop());
  }
}

// Shares can be asked for only then.
TEST_F(PortsOfOthers, hold_up_what_an_endpoint_keeps_while_it_serves) {
  std::vector<BoundSocket> neighbours;
  for (const char* address : {"127.0.0.1", "::1"})
    neighbours.push_back(BoundSocket::open(address, 1001).value());
  std::atomic<int> kept = 0;
  const auto keep = [&](auto&) {
    ++kept;
    return std::shared_ptr<std::atomic<int>>(&kept, [](auto* count) { --*count; });
  };
  Runtime runtime;
  Endpoints endpoints(
      {{{.ports = {1001}, .rules = [](auto&) { return ListenerRules{}; }, .begin_serving = keep}}}, 10ms);
  ASSERT_TRUE(runtime.run(endpoints.start()));
  EXPECT_EQ(kept, 0);
  neighbours.clear();
  EXPECT_TRUE(testing::wait_until([&] { return kept == 1; }));
  runtime.run(endpoints.stop());
  EXPECT_EQ(kept, 0);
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

TEST(Endpoints, a_fatal_failure_stops_what_had_started) {
  for (const auto& [when_taken, with_failing, message] :
       {std::tuple{TakenPort::fatal, false, "could not own the port: Address already in use"},
        {TakenPort::awaited, true, "could not start: Too many open files"}}) {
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

TEST_F(RealEndpoints, answer_on_both_addresses_of_their_ports) {
  const auto listen = [&] {
    EXPECT_TRUE(start());
    const Ports ports = own_ports();
    runtime.run(endpoints->stop());
    return ports;
  };
  const auto twice = [](Ports ports) {
    ports.merge(Ports(ports));
    return ports;
  };
  const testing::TlsFiles tls("localhost");
  config = {.state_path = config.state_path, .localhost_tls = LocalhostTlsPair{tls.certificate, tls.key}};
  EXPECT_EQ(listen(), twice({4000, 4001, 4002, 4003, 4433, 7889, 8768, 11984, 16080, 19898, 20001, 20002,
                             20003, 20005, 27015, 32001}));
  config = {.state_path = config.state_path,
            .viri_legacy_ports = {11985},
            .api_port = 1,
            .dichvucong_enabled = false,
            .ct_hub_enabled = false,
            .pkcs11_enabled = false};
  EXPECT_EQ(listen(), twice({1, 7889, 11985, 16080, 19898, 20001, 20002, 20005}));
}

// Whoever holds that port on 127.0.0.1 would be sent every program's login.
TEST_F(RealEndpoints, do_not_start_without_the_bridges_port_unless_the_bridge_is_unwanted) {
  auto squatter = BoundSocket::open("127.0.0.1", config.pkcs11_port);
  EXPECT_EQ(start().error(), "could not exclusively own the PKCS#11 bridge port: Address already in use");
  EXPECT_FALSE(is_served(config.api_port));

  config.pkcs11_enabled = false;
  EXPECT_TRUE(start());
  runtime.run(endpoints->stop());

  config.pkcs11_enabled = true;
  squatter = BoundSocket::open("::1", config.pkcs11_port);
  EXPECT_TRUE(start());
  EXPECT_EQ(endpoints->taken_ports(), std::set{config.pkcs11_port});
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

}  // namespace
}  // namespace vezuz_izev
