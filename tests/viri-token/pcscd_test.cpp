#include <gtest/gtest.h>
#include <winscard.h>

#include <array>
#include <ctime>
#include <functional>
#include <future>

#include "tests/support/software-token/private_pcscd.hpp"
#include "tests/support/software-token/virtual_reader.hpp"
#include "tests/support/waiting.hpp"
#include "viri-token/viri_token.hpp"

// With the real daemon and its virtual readers.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::PrivatePcscd;
using testing::SoftwareCard;
using testing::VirtualReader;
using Kind = ViriTokenError::Kind;

auto read_certificates(const std::optional<std::string>& reader = {}) {
  return read_token_certificates(*pcsc_ports(reader));
}

struct Pcscd : ::testing::Test {
  void SetUp() override {
    if (!PrivatePcscd::is_possible())
      GTEST_SKIP() << "this user may not make a network and mounts of its own";
    daemon.emplace();
  }

  std::optional<PrivatePcscd> daemon;
  testing::Identity person = testing::make_identity({}, 0);
  testing::Identity colleague = testing::make_identity({}, 1);
  SoftwareCard card{{{person}}, "12345678"};
  SoftwareCard other_card{{{colleague}}, "11111111"};
  std::vector<Sha256> digests{sha256(as_bytes("tờ khai"))};

  TokenResult<std::vector<CardSignature>> sign(const testing::Identity& signer, const char* pin) {
    return sign_sha256_digests_on_token(*pcsc_ports(), {signer.certificate.sha256_fingerprint()},
                                        SecretText::copy_of(pin), digests);
  }
};

// Waits for the news that `is_expected` accepts.
bool wait_for(ReaderWatcher& watcher, const std::function<bool(const PcscStatus&)>& is_expected) {
  return testing::wait_until([&] {
    const auto status = watcher.wait();
    return status && is_expected(*status);
  });
}

auto cards(std::ptrdiff_t count) {
  return [count](const PcscStatus& status) {
    return status.service_running && std::ssize(status.cards) == count;
  };
}
bool no_service(const PcscStatus& status) {
  return !status.service_running;
}

TEST_F(Pcscd, signs_with_two_tokens_at_once) {
  EXPECT_TRUE(read_certificates().value().empty());
  VirtualReader first(card), second(other_card, VirtualReader::SECOND_PORT);
  first.insert();
  second.insert();
  ReaderWatcher watcher;
  ASSERT_TRUE(wait_for(watcher, cards(2)));

  EXPECT_EQ(read_certificates().value().size(), 2);
  EXPECT_EQ(read_certificates("Virtual PCD 00 01").value().front().certificate.der(),
            colleague.certificate.der());
  EXPECT_EQ(read_certificates("Virtual PCD").error().display_text(), "requested PC/SC reader was not found");

  const auto mine = sign(person, "12345678");
  ASSERT_TRUE(mine) << mine.error().display_text();
  EXPECT_TRUE(person.certificate.verifies(DigestKind::sha256, digests.front(), mine->front().signature));
  EXPECT_EQ(sign(colleague, "12345678").error().display_text(), "token rejected the PIN; 4 tries remaining");
  EXPECT_TRUE(sign(colleague, "11111111"));
  EXPECT_FALSE(watcher.wait()) << "using the cards is no news";
}

// The module of another program and the agent may both be busy with one token.
TEST_F(Pcscd, lets_several_programs_take_turns) {
  VirtualReader reader(card);
  reader.insert();
  ReaderWatcher watcher;
  ASSERT_TRUE(wait_for(watcher, cards(1)));
  std::array<std::future<std::string>, 4> programs;
  for (auto& program : programs)
    program = std::async(std::launch::async, [this] {
      for (int round = 0; round < 10; ++round) {
        const auto found = read_certificates();
        if (!found || found->size() != 1) return "list: " + (found ? "empty" : found.error().display_text());
        const auto signatures = sign(person, "12345678");
        if (!signatures) return "sign: " + signatures.error().display_text();
      }
      return std::string();
    });
  for (auto& program : programs) EXPECT_EQ(program.get(), "");
}

TEST_F(Pcscd, hands_no_unlocked_token_to_the_program_that_waits) {
  VirtualReader reader(card);
  reader.insert();
  ReaderWatcher watcher;
  ASSERT_TRUE(wait_for(watcher, cards(1)));
  // Whoever waits asks the daemon ten times a second, so it takes many to meet the moment.
  std::atomic<bool> is_over = false;
  std::atomic<int> found_unlocked = 0;
  std::vector<std::future<void>> programs(24);
  for (auto& program : programs)
    program = std::async(std::launch::async, [&] {
      const auto context = establish_pcsc_context().value();
      const auto connection = connect_pcsc_card(context, "Virtual PCD 00 00").value();
      while (!is_over) {
        if (!connection->begin_transaction()) continue;
        found_unlocked += card.pin_is_verified();
        connection->end_transaction();
        std::this_thread::sleep_for(5ms);
      }
    });
  for (int i = 0; i < 40; ++i) EXPECT_TRUE(sign(person, "12345678"));
  is_over = true;
  for (auto& program : programs) program.get();
  EXPECT_EQ(found_unlocked, 0);
}

TEST_F(Pcscd, says_so_when_the_token_is_pulled_out_while_it_signs) {
  VirtualReader reader(card);
  reader.insert();
  ReaderWatcher watcher;
  ASSERT_TRUE(wait_for(watcher, cards(1)));
  card.set_faults({.in_answer = [&](const SoftwareCard::Command& command, SoftwareCard::Answer&) {
    const bool signs = command.instruction == 0x2A;
    if (signs) reader.remove();
  }});
  const auto interrupted = sign(person, "12345678");
  ASSERT_FALSE(interrupted);
  EXPECT_EQ(interrupted.error().kind, Kind::pcsc) << interrupted.error().display_text();
  EXPECT_TRUE(wait_for(watcher, cards(0)));
  EXPECT_EQ(sign(person, "12345678").error().kind, Kind::not_found);

  card.set_faults({});
  reader.insert();
  ASSERT_TRUE(wait_for(watcher, cards(1)));
  EXPECT_TRUE(sign(person, "12345678"));
}

TEST_F(Pcscd, says_so_when_another_program_keeps_the_token_for_itself) {
  VirtualReader reader(card);
  reader.insert();
  ReaderWatcher watcher;
  ASSERT_TRUE(wait_for(watcher, cards(1)));
  const auto context = establish_pcsc_context().value();
  const auto names = select_pcsc_readers(context, {}).value();
  SCARDHANDLE held = 0;
  DWORD protocol = 0;
  ASSERT_EQ(SCardConnect(context.handle(), names.front().c_str(), SCARD_SHARE_EXCLUSIVE, SCARD_PROTOCOL_T1,
                         &held, &protocol),
            SCARD_S_SUCCESS);
  EXPECT_TRUE(sign(person, "12345678").error().held_by_another_program());

  SCardDisconnect(held, SCARD_LEAVE_CARD);
  EXPECT_TRUE(sign(person, "12345678"));
}

TEST_F(Pcscd, is_missed_when_it_goes_and_found_when_it_is_back) {
  VirtualReader reader(card);
  reader.insert();
  ReaderWatcher watcher;
  ASSERT_TRUE(wait_for(watcher, cards(1)));

  for (const auto end : {&PrivatePcscd::stop, &PrivatePcscd::crash}) {
    ((*daemon).*end)();
    ASSERT_TRUE(wait_for(watcher, no_service));
    EXPECT_EQ(read_certificates().error().display_text(),
              "SCardEstablishContext failed (PC/SC=0x8010001D): Service not available.");

    const auto processor_time = std::clock();
    for (int i = 0; i < 3; ++i) EXPECT_FALSE(watcher.wait(200ms));
    EXPECT_LT(std::clock() - processor_time, CLOCKS_PER_SEC / 20) << "it waits and does not spin";

    daemon->start();
    EXPECT_TRUE(wait_for(watcher, cards(1)));
    EXPECT_TRUE(sign(person, "12345678"));
  }
}

TEST_F(Pcscd, watcher_ends_at_once_when_it_is_told_to) {
  for (const bool service_runs : {true, false}) {
    if (!service_runs) daemon->stop();
    ReaderWatcher watcher;
    EXPECT_TRUE(watcher.wait()) << "the first look is always news";
    auto ended = std::async(std::launch::async, [&] {
      while (!watcher.cancelled()) watcher.wait(1h);
    });
    std::this_thread::sleep_for(50ms);
    watcher.cancel();
    ended.get();
  }
}

}  // namespace
}  // namespace vezuz_izev
