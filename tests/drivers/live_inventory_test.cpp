#include <gmock/gmock.h>

#include <ctime>
#include <thread>

#include "drivers/drivers.hpp"
#include "foundation/text.hpp"
#include "tests/support/software-token/private_pcscd.hpp"
#include "tests/support/software-token/virtual_reader.hpp"
#include "tests/support/waiting.hpp"
#include "viri-token/pcsc.hpp"

// The monitor's threads and the drivers as the agent runs them, with the real PC/SC daemon.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using testing::make_identity;
using testing::PrivatePcscd;
using testing::SoftwareCard;
using testing::VirtualReader;
using Clock = std::chrono::steady_clock;
using Phase = TokenMonitorStatus::Phase;

constexpr const char* PIN = "12345678";
constexpr int FOR_GOOD = 1'000'000;
const TokenMonitorStatus READY{Phase::ready};
const TokenMonitorStatus SILENT{Phase::failed, "USB token không phản hồi; hãy rút ra rồi cắm lại"};

constexpr const char* NO_DAEMON =
    "dịch vụ thẻ thông minh (pcscd) chưa chạy; hãy cài gói pcscd hoặc chạy lệnh: sudo systemctl start "
    "pcscd.socket";

class LiveInventoryTest : public ::testing::Test {
 protected:
  void SetUp() override {
    if (!PrivatePcscd::is_possible())
      GTEST_SKIP() << "this user may not make a network and mounts of its own";
    daemon.emplace();
  }

  void start_monitor() {
    tokens = {std::make_shared<TokenInventory>(),
              std::make_shared<DriverAdapter>(register_token_drivers(TokenDriverMode::automatic, {}))};
    monitor->request_repaint = [this] { ++repaints; };
    threads.emplace_back(run_token_certificate_refresh, tokens, monitor);
    threads.emplace_back(run_token_presence_supervisor, tokens, monitor, true);
    runtime.emplace();
  }

  void TearDown() override {
    stop_token_monitor(*monitor);
    for (std::thread& thread : threads) thread.join();
  }

  std::vector<std::string> listed_tokens() const {
    std::vector<std::string> ids;
    for (const auto& entry : snapshot_local_tokens(tokens.inventory->token_registry))
      ids.push_back(entry.token_id);
    return ids;
  }

  // Until the window would show this, at most a minute.
  Clock::duration wait_until(std::size_t token_count, TokenMonitorStatus status = READY) {
    const auto start = Clock::now();
    const auto is_so = [&] {
      return token_monitor_status(*monitor) == status && listed_tokens().size() == token_count;
    };
    bool reached = is_so();  // asked once more it may have changed again
    while (!reached && Clock::now() - start < 1min) {
      std::this_thread::sleep_for(1ms);
      reached = is_so();
    }
    EXPECT_TRUE(reached) << listed_tokens().size() << " tokens, phase "
                         << static_cast<int>(token_monitor_status(*monitor).phase) << " "
                         << token_monitor_status(*monitor).error;
    return Clock::now() - start;
  }

  Result<TokenSignature> sign(const std::string& token_id, const char* pin = PIN) {
    return runtime->run(tokens.backend->sign_sha256_digest(token_id, digest, SecretText::copy_of(pin)));
  }

  static std::string token_id(const char* name_space, const testing::Identity& identity) {
    return name_space + (":" + ascii_lower(identity.certificate.sha256_fingerprint()));
  }

  testing::Identity viri = make_identity({.issuer_name = "VIRI ROOT CA"}, 0);
  testing::Identity fpt = make_identity({.issuer_name = "FPT-CA SHA-256"}, 1);
  SoftwareCard card{{{viri}}, PIN};
  SoftwareCard other_card{{{fpt}}, PIN};
  const Sha256 digest = sha256(as_bytes("tờ khai"));

  std::optional<PrivatePcscd> daemon;
  std::optional<VirtualReader> reader, other_reader;  // for the cards above, which outlive them
  TokenSource tokens;
  std::shared_ptr<TokenMonitorShared> monitor = std::make_shared<TokenMonitorShared>();
  std::atomic<int> repaints = 0;
  std::vector<std::thread> threads;
  std::optional<Runtime> runtime;
};

TEST_F(LiveInventoryTest, follows_tokens_that_come_and_go) {
  start_monitor();
  wait_until(0);
  reader.emplace(card);
  reader->insert();
  const auto first = wait_until(1);
  RecordProperty("milliseconds_from_plug_to_registry", static_cast<int>(first / 1ms));
  EXPECT_GT(repaints, 0);
  EXPECT_EQ(card.tally().channels, 1) << "three families share one reading";

  other_reader.emplace(other_card, VirtualReader::SECOND_PORT);
  other_reader->insert();
  wait_until(2);
  EXPECT_THAT(listed_tokens(), ElementsAre(token_id("viri", viri), token_id("fpt", fpt)));

  for (const auto& [id, identity] : {std::pair(token_id("viri", viri), viri), {token_id("fpt", fpt), fpt}}) {
    const auto signature = sign(id);
    ASSERT_TRUE(signature) << signature.error().message;
    EXPECT_TRUE(identity.certificate.verifies(DigestKind::sha256, digest, signature->signature));
  }
  EXPECT_EQ(sign(token_id("fpt", fpt), "87654321").error().code, "pin_incorrect");

  const auto epoch = tokens.inventory->token_epoch.load();
  reader->remove();
  wait_until(1);
  EXPECT_THAT(listed_tokens(), ElementsAre(token_id("fpt", fpt)));
  EXPECT_NE(tokens.inventory->token_epoch, epoch);
  EXPECT_EQ(sign(token_id("viri", viri)).error().code, "token_not_found");
  other_reader->remove();
  wait_until(0);
  EXPECT_EQ(sign(token_id("fpt", fpt)).error().code, "token_not_found");
}

// An identity card, and the program that logged in to it once.
TEST_F(LiveInventoryTest, leaves_a_card_of_another_kind_to_its_program) {
  testing::OtherCard identity_card;
  VirtualReader its_reader(identity_card, VirtualReader::SECOND_PORT);
  its_reader.insert();
  ASSERT_TRUE(its_reader.wait_until_powered());
  const auto context = establish_pcsc_context().value();
  auto connected = connect_pcsc_card(context, "Virtual PCD 00 01");
  ASSERT_TRUE(testing::wait_until([&] {  // the daemon still reads who the card is
    if (!connected) connected = connect_pcsc_card(context, "Virtual PCD 00 01");
    return connected.has_value();
  }));
  const auto program = std::move(*connected);
  const Bytes log_in{0x00, 0x20, 0x00, 0x00}, use{0x00, 0x2A, 0x00, 0x00}, done{0x90, 0x00};
  ASSERT_EQ(program->transmit(log_in), done);
  ASSERT_TRUE(program->begin_transaction());

  start_monitor();
  wait_until(0);
  reader.emplace(card);
  reader->insert();
  wait_until(1);
  EXPECT_TRUE(runtime->run(tokens.backend->list_tokens()));
  EXPECT_TRUE(sign(token_id("viri", viri)));
  EXPECT_EQ(program->transmit(use), done);

  const auto epoch = tokens.inventory->token_epoch.load();
  its_reader.remove();
  std::this_thread::sleep_for(1s);
  EXPECT_EQ(tokens.inventory->token_epoch, epoch) << "and our tokens stay as they are";
}

TEST_F(LiveInventoryTest, names_a_company_whose_certificate_has_expired_unless_it_has_a_new_one) {
  const auto company = [](const char* name, std::chrono::hours end, int key) {
    return make_identity({.common_name = name, .issuer_name = "VIRI ROOT CA", .valid_until = end}, key);
  };
  const testing::Identity old = company("An Phát", -1h, 2);
  SoftwareCard old_card({{old}}, PIN);
  SoftwareCard renewed_card({{company("Bình Minh", -1h, 3)}, {company("Bình Minh", 24h, 4)}}, PIN);
  const std::string date = format_utc(old.certificate.not_after().value(), "%Y-%m-%d");
  const TokenMonitorStatus expired{Phase::failed, "chứng thư đã hết hạn: VIRI-CA · An Phát (" + date +
                                                      "); hãy liên hệ nơi cấp chứng thư số để gia hạn"};
  start_monitor();
  VirtualReader old_reader(old_card);
  old_reader.insert();
  wait_until(0, expired);

  other_card.oversleep(FOR_GOOD);  // it may hold the new one
  other_reader.emplace(other_card, VirtualReader::SECOND_PORT);
  other_reader->insert();
  wait_until(0, SILENT);
  other_reader->remove();
  wait_until(0, expired);

  VirtualReader renewed_reader(renewed_card, VirtualReader::SECOND_PORT);
  renewed_reader.insert();
  wait_until(1, expired);
  old_reader.remove();
  wait_until(1);
  renewed_reader.remove();
  wait_until(0);
}

TEST_F(LiveInventoryTest, finds_a_token_that_is_slow_to_wake) {
  start_monitor();
  reader.emplace(card);
  card.oversleep(2);
  card.set_faults({.on_wire = [silent_readings = 3](Bytes& answer) mutable {
    if (silent_readings-- > 0) answer.resize(1);  // all that some drivers tell of a silent card
  }});
  reader->insert();
  wait_until(0, SILENT);
  wait_until(1);
}

// A card in the wrong way round.
TEST_F(LiveInventoryTest, does_not_mind_a_silent_card_beside_a_token) {
  start_monitor();
  reader.emplace(card);
  card.oversleep(FOR_GOOD);
  reader->insert();
  wait_until(0, SILENT);

  other_reader.emplace(other_card, VirtualReader::SECOND_PORT);
  other_reader->insert();
  wait_until(1);
  auto quickest = Clock::duration::max();
  for (int i = 0; i < 5; ++i) {
    const auto start = Clock::now();
    EXPECT_TRUE(runtime->run(tokens.backend->list_tokens()));
    EXPECT_TRUE(sign(token_id("fpt", fpt)));
    quickest = std::min(quickest, Clock::now() - start);
  }
  EXPECT_LT(quickest, 600ms);
  EXPECT_EQ(token_monitor_status(*monitor), READY);

  other_reader->remove();
  wait_until(0, SILENT);
  other_reader->insert();
  wait_until(1);
  for (const int power_ups : {0, 3}) {
    reader->remove();
    card.oversleep(power_ups);
    reader->insert();
    EXPECT_LT(wait_until(2), 10s);
  }
}

// With the PIN's challenge, the PIN or the signature on its way.
TEST_F(LiveInventoryTest, says_what_went_away_while_a_token_signed) {
  start_monitor();
  reader.emplace(card);
  const auto interrupted_at = [this](std::uint8_t instruction, std::function<void()> interrupt) {
    daemon->start();
    reader->insert();
    wait_until(1);
    card.set_faults({.in_answer = [&](const SoftwareCard::Command& command, SoftwareCard::Answer&) {
      if (command.instruction == instruction) interrupt();
    }});
    const auto signature = sign(token_id("viri", viri));
    card.set_faults({});
    return signature ? "it signed" : signature.error().message;
  };
  for (const std::uint8_t instruction : {0x84, 0x82, 0x2A}) {
    EXPECT_EQ(interrupted_at(instruction, [this] { reader->remove(); }),
              "USB token không còn tồn tại hoặc đã bị rút");
    wait_until(0);
  }
  EXPECT_EQ(interrupted_at(0x2A, [this] { daemon->crash(); }), NO_DAEMON);
}

// An update restarts the daemon between two looks, and the next one counts from the beginning again.
TEST_F(LiveInventoryTest, knows_nothing_of_the_cards_that_an_earlier_daemon_told_of) {
  DriverAdapter adapter(register_token_drivers(TokenDriverMode::automatic, {}));
  runtime.emplace();
  const auto listed_with = [&](SoftwareCard& inserted) {
    reader.emplace(inserted);
    reader->insert();
    EXPECT_TRUE(reader->wait_until_powered());
    const TokenSurvey survey = runtime->run(adapter.survey_tokens(false));
    return survey.trouble.empty() ? survey.tokens->at(0).token_id : survey.trouble;
  };
  EXPECT_EQ(listed_with(card), token_id("viri", viri));
  daemon->crash();
  reader.reset();
  daemon->start();
  EXPECT_EQ(listed_with(other_card), token_id("fpt", fpt));
}

TEST_F(LiveInventoryTest, recovers_when_the_daemon_comes_back) {
  daemon->stop();
  start_monitor();
  const TokenMonitorStatus no_daemon{Phase::failed, NO_DAEMON};
  wait_until(0, no_daemon);

  reader.emplace(card);
  reader->insert();
  daemon->start();
  wait_until(1);

  daemon->crash();
  wait_until(0, no_daemon);
  const auto processor_time = std::clock();
  std::this_thread::sleep_for(2s);
  EXPECT_LT(std::clock() - processor_time, CLOCKS_PER_SEC / 10) << "it waits and does not spin";

  daemon->start();
  wait_until(1);
  EXPECT_TRUE(sign(token_id("viri", viri)));
}

}  // namespace
}  // namespace vezuz_izev
