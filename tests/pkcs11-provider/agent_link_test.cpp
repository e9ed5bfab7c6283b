#include "pkcs11-provider/agent_link.hpp"

#include <fmt/format.h>
#include <sys/time.h>

#include <csignal>

#include "foundation/text.hpp"
#include "tests/pkcs11-provider/agent_test.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using AgentLink = AgentTest;

constexpr AgentRoute HEALTH{"GET", "/health", "health", 20s};

std::string complaint(const auto& result) {
  return result ? "none" : result.error().text;
}

TEST_F(AgentLink, takes_only_a_key_that_is_sound_and_private) {
  set("VEZUZ_IZEV_STATE_DIR", home);
  const fs::path file = home / "pkcs11-agent.key";
  EXPECT_EQ(complaint(load_agent_config()), "PKCS#11 desktop agent is not initialized; start Direr first");
  write(file, std::string(32, 'k') + "\r\n");
  fs::permissions(file, fs::perms(0640));
  EXPECT_EQ(complaint(load_agent_config()), "PKCS#11 agent key permissions are too broad");
  fs::permissions(file, fs::perms(0600));
  EXPECT_EQ(load_agent_config()->key_text.view(), std::string(32, 'k'));

  for (const std::string& content : {std::string(31, 'k'), std::string(129, 'k'), " " + std::string(43, 'k'),
                                     std::string(43, 'k') + "\x7F"}) {
    write(file, content);
    EXPECT_EQ(complaint(load_agent_config()), "PKCS#11 agent key is invalid") << content;
  }
  fs::remove(file);
  fs::create_symlink(home / ".local/state/vezuz_izev/pkcs11-agent.key", file);
  EXPECT_EQ(complaint(load_agent_config()), "PKCS#11 agent key is not a regular file");
}

TEST_F(AgentLink, leads_nowhere_but_to_this_machine) {
  set("VEZUZ_IZEV_PKCS11_AGENT_ADDR", std::nullopt);
  EXPECT_EQ(load_agent_config()->port, 20003);
  for (const char* address : {"localhost:20003", "127.0.0.1", "127.0.0.1:70000", "127.0.0.1:+1", ""}) {
    set("VEZUZ_IZEV_PKCS11_AGENT_ADDR", address);
    EXPECT_EQ(complaint(load_agent_config()), "invalid PKCS#11 agent address") << address;
  }
  for (const char* address : {"127.0.0.2:20003", "[::1]:20003"}) {
    set("VEZUZ_IZEV_PKCS11_AGENT_ADDR", address);
    EXPECT_EQ(complaint(load_agent_config()), "PKCS#11 agent address must use IPv4 loopback 127.0.0.1");
  }
}

TEST_F(AgentLink, gives_up_on_an_agent_that_is_away_endless_or_another) {
  AgentConfig config = load_agent_config().value();
  EXPECT_EQ(complaint(agent_request(config, HEALTH, "")), "none");
  EXPECT_EQ(complaint(agent_request(config, {"GET", "/health", "", 20s, 100}, "")),
            "PKCS#11 agent response is too large");

  config.key_text = SecretText::copy_of(std::string(43, 'A'));
  EXPECT_EQ(complaint(agent_request(config, HEALTH, "")), "PKCS#11 agent response is not authenticated");
  config.port = BoundSocket::open("127.0.0.1", 0)->port();
  EXPECT_EQ(complaint(agent_request(config, HEALTH, "")),
            "PKCS#11 desktop agent is unavailable: Connection refused");
}

TEST_F(AgentLink, waits_out_its_limit_whatever_signals_the_application_gets) {
  const auto silent = BoundSocket::open("127.0.0.1", 0);
  look_at(silent->port());
  struct sigaction action{};
  action.sa_handler = [](int) {};
  sigaction(SIGALRM, &action, nullptr);
  const itimerval often{{0, 5000}, {0, 5000}}, never{};
  setitimer(ITIMER_REAL, &often, nullptr);
  const auto response = agent_request(*load_agent_config(), {"GET", "/health", "", 100ms}, "");
  setitimer(ITIMER_REAL, &never, nullptr);
  EXPECT_EQ(complaint(response), "PKCS#11 agent response timed out");
}

TEST(AgentResponse, is_believed_only_whole_and_proven_for_this_request) {
  const std::string key(43, 'A');
  const std::string mac = bridge_protocol::reply_mac(key, "n1", 200, as_bytes("{}"));
  const std::string proof = "x-vezuz-izev-response-hmac: " + mac + "\r\n";
  const std::string sound = "HTTP/1.1 200 OK\r\ncontent-length: 2\r\n" + proof;
  const std::pair<std::string, const char*> cases[] = {
      {sound + "\r\n{}", "none"},
      {"x +200\nCONTENT-LENGTH:  2 \nX-Vezuz-Izev-Response-Hmac:" + ascii_lower(mac) + "\r\n\r\n{}", "none"},
      {sound, "invalid PKCS#11 agent HTTP response"},
      {sound + "a: \xFF\r\n\r\n{}", "invalid PKCS#11 agent HTTP headers"},
      {"HTTP/1.1 70000\r\n\r\n", "invalid PKCS#11 agent HTTP status"},
      {"\r\n\r\n", "invalid PKCS#11 agent HTTP status"},
      {sound + "no colon\r\n\r\n{}", "invalid PKCS#11 agent HTTP header"},
      {sound + "content-length: 0x2\r\n\r\n{}", "invalid PKCS#11 agent content length"},
      {sound + "content-length: 2\r\n\r\n{}", "duplicate PKCS#11 agent content length"},
      {sound + "Transfer-Encoding: identity\r\n\r\n{}", "unsupported PKCS#11 agent transfer encoding"},
      {sound + proof + "\r\n{}", "duplicate PKCS#11 agent response authentication"},
      {sound + "\r\n{} ", "PKCS#11 agent response length mismatch"},
      {"HTTP/1.1 200 OK\r\n" + proof + "\r\n{}", "PKCS#11 agent response length mismatch"},
      {"HTTP/1.1 200 OK\r\ncontent-length: 2\r\n\r\n{}", "PKCS#11 agent response is not authenticated"},
      {sound + "\r\n[]", "PKCS#11 agent response authentication failed"},
      {"HTTP/1.1 403\r\ncontent-length: 2\r\n" + proof + "\r\n{}",
       "PKCS#11 agent response authentication failed"},
  };
  for (const auto& [raw, expected] : cases)
    EXPECT_EQ(complaint(parse_agent_response(raw, key, "n1")), expected) << raw;
  EXPECT_EQ(complaint(parse_agent_response(cases[0].first, key, "n2")),
            "PKCS#11 agent response authentication failed");
}

TEST(AgentResponse, that_refuses_is_understood_by_its_code) {
  const auto understood = [](const char* code) {
    return map_agent_error({400, fmt::format(R"({{"error":{{"code":"{}","message":"why"}}}})", code)});
  };
  EXPECT_EQ(backend_error_to_ckr(understood("pin_locked")), CKR_PIN_LOCKED);
  EXPECT_EQ(backend_error_to_ckr(understood("caller_mismatch")), CKR_USER_NOT_LOGGED_IN);
  EXPECT_EQ(backend_error_to_ckr(understood("signing_timeout")), CKR_DEVICE_ERROR);
  EXPECT_EQ(understood("signing_timeout").text, "why");
  EXPECT_EQ(map_agent_error({502, ""}).text, "PKCS#11 agent returned HTTP 502");
}

}  // namespace
}  // namespace vezuz_izev::pkcs11_provider
