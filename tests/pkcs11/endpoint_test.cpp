#include <sys/resource.h>

#include <csignal>

#include "foundation/text.hpp"
#include "integrations/pkcs11/authentication.hpp"
#include "tests/pkcs11/bridge_test.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

using namespace testing;
namespace fs = std::filesystem;
using ::testing::StartsWith;

const std::string KEY(43, 'A');
constexpr fs::perms PRIVATE = fs::perms::owner_read | fs::perms::owner_write;

class AgentKeyFile : public HomeTest {
 protected:
  Result<AgentKey> prepare() { return prepare_agent_key(home / "state/client.sqlite"); }
  const fs::path file = home / "state/pkcs11-agent.key";
};

TEST_F(AgentKeyFile, is_made_once_and_kept_private) {
  const AgentKey first = prepare().value();
  EXPECT_EQ(first.size(), 43);
  EXPECT_TRUE(read(file) == std::string(first.view()) + "\n");
  EXPECT_EQ(fs::status(file).permissions(), PRIVATE);

  fs::permissions(file, fs::perms::others_read, fs::perm_options::add);
  EXPECT_TRUE(prepare()->view() == first.view());
  EXPECT_EQ(fs::status(file).permissions(), PRIVATE);
  EXPECT_FALSE(prepare_agent_key(home / "other/client.sqlite")->view() == first.view());
}

TEST_F(AgentKeyFile, that_cannot_be_used_is_refused_and_left_alone) {
  write(file, KEY + " \t\r\n\n");
  EXPECT_EQ(prepare()->view(), KEY);
  for (const auto& [content, complaint] : {std::pair{" " + KEY, "is not valid Base64URL"},
                                           {KEY + "=", "is not valid Base64URL"},
                                           {KEY.substr(1) + "B", "is not valid Base64URL"},
                                           {KEY + "A", "has an invalid length"},
                                           {"", "has an invalid length"}}) {
    write(file, content);
    EXPECT_THAT(prepare().error().message, StartsWith(fmt::format("PKCS#11 agent key {}\n", complaint)));
    EXPECT_EQ(read(file), content);
  }

  fs::remove(file);
  fs::create_symlink(home / "elsewhere", file);
  EXPECT_THAT(prepare().error().message, StartsWith("PKCS#11 agent key must not be a symbolic link\n"));
  EXPECT_FALSE(fs::exists(home / "elsewhere"));
}

TEST_F(AgentKeyFile, that_found_no_room_does_not_spoil_the_next_start) {
  rlimit usual{};
  getrlimit(RLIMIT_FSIZE, &usual);
  const rlimit full{10, usual.rlim_max};
  std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &full);
  const bool was_made = prepare().has_value();
  setrlimit(RLIMIT_FSIZE, &usual);
  EXPECT_FALSE(was_made);
  EXPECT_TRUE(prepare());
}

TEST_F(AgentKeyFile, whose_making_was_killed_does_not_spoil_the_next_start) {
  const auto die_at_the_first_byte = [this] {
    const rlimit nothing{0, 0};
    std::signal(SIGXFSZ, [](int) { std::raise(SIGKILL); });
    setrlimit(RLIMIT_FSIZE, &nothing);
    std::ignore = prepare();
  };
  EXPECT_EXIT(die_at_the_first_byte(), ::testing::KilledBySignal(SIGKILL), "");
  EXPECT_TRUE(prepare());
}

struct Proof {
  static constexpr std::uint64_t NOW = 1700000000;
  std::uint64_t timestamp = NOW;
  std::string timestamp_text = std::to_string(timestamp);
  std::string nonce = "n1";
  std::string mac = request_mac(KEY, "POST", "/path", timestamp, nonce, as_bytes("body"));
  std::string authorization = "HMAC-SHA256 " + mac;
  ProvenParts parts = {"POST", "/path", "body"};

  bool is_accepted(NonceCache& nonces, std::uint64_t now = NOW) const {
    const HttpHeaders headers{{"x-vezuz-izev-timestamp", timestamp_text},
                              {"X-VEZUZ-IZEV-NONCE", nonce},
                              {"Authorization", authorization}};
    return verify_bridge_request(SecretText::copy_of(KEY), nonces, headers, parts,
                                 UtcTime(std::chrono::seconds(now))) == nonce;
  }
};

TEST(BridgeAuthentication, wants_a_fresh_proof_of_the_whole_request) {
  const std::string mac = Proof().mac;
  const std::pair<Proof, bool> cases[] = {
      {{}, true},
      {{.timestamp = Proof::NOW - 30}, true},
      {{.timestamp = Proof::NOW + 30}, true},
      {{.timestamp_text = "+01700000000"}, true},
      {{.mac = ascii_lower(mac)}, true},
      {{.timestamp = Proof::NOW - 31}, false},
      {{.timestamp = Proof::NOW + 31}, false},
      {{.timestamp_text = "1700000001"}, false},
      {{.nonce = "a/b"}, false},
      {{.nonce = std::string(129, 'n')}, false},
      {{.nonce = "n2", .mac = mac}, false},
      {{.mac = ""}, false},
      {{.authorization = "hmac-sha256 " + mac}, false},
      {{.parts = {"GET", "/path", "body"}}, false},
      {{.parts = {"POST", "/other", "body"}}, false},
      {{.parts = {"POST", "/path", "bodY"}}, false},
  };
  for (const auto& one : cases) {
    NonceCache nonces;
    EXPECT_EQ(one.first.is_accepted(nonces), one.second) << "case " << &one - cases;
  }
}

TEST(BridgeAuthentication, never_takes_a_request_twice_however_many_come) {
  NonceCache nonces;
  const Proof early{.timestamp = Proof::NOW + 30};
  EXPECT_TRUE(early.is_accepted(nonces));
  for (int i = 1; i < 1024; ++i) ASSERT_TRUE(Proof{.nonce = std::to_string(i)}.is_accepted(nonces));
  EXPECT_FALSE(Proof{.nonce = "one-more"}.is_accepted(nonces));
  EXPECT_FALSE(early.is_accepted(nonces, Proof::NOW + 60));
  EXPECT_TRUE(
      (Proof{.timestamp = Proof::NOW + 61, .nonce = "one-more"}.is_accepted(nonces, Proof::NOW + 61)));
}

using BridgeEndpoint = BridgeTest;

TEST_F(BridgeEndpoint, signs_its_replies_to_those_who_hold_the_key) {
  const std::string health = request_text("GET", "/health", "");
  EXPECT_EQ(exchange(health),
            R"(200 {"protocolVersion":1,"service":"pkcs11-confirmation-bridge","status":"ok"})");
  EXPECT_EQ(exchange(health), "401 unauthorized unsigned");
  EXPECT_EQ(exchange(request_text("POST", LOGIN_PATH, std::string(16384, ' '))), "400 invalid_json");
}

TEST_F(BridgeEndpoint, tells_others_nothing) {
  const auto ask = [&](std::string_view line, std::string_view host) {
    return exchange(fmt::format("{} HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n\r\n", line, host));
  };
  const std::string here = fmt::format("LOCALHOST:{}", port);
  for (const char* line :
       {"GET /health", "GET /v1/tokens", "POST /v1/session/login", "POST /v1/session/sign",
        "POST /v1/session/logout", "POST /v1/signing/prepare", "POST /v1/signing/complete"})
    EXPECT_EQ(ask(line, here), "401 unauthorized unsigned") << line;
  EXPECT_EQ(ask("GET /other", here), "404 not_found unsigned");
  EXPECT_EQ(ask("POST /health", here), "405  unsigned");
  for (const std::string& host : {std::string("127.0.0.1"), fmt::format("evil.example:{}", port)})
    EXPECT_EQ(ask("GET /health", host), "421 invalid_host unsigned") << host;
  EXPECT_THAT(exchange(request_text("POST", LOGIN_PATH, std::string(16385, ' '))), StartsWith("413"));
}

}  // namespace
}  // namespace vezuz_izev::pkcs11
