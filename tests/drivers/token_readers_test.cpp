#include "drivers/token_readers.hpp"

#include <gmock/gmock.h>

#include <latch>

#include "drivers/driver_adapter.hpp"
#include "foundation/text.hpp"
#include "tests/drivers/played_readers.hpp"
#include "tests/support/waiting.hpp"

// Two companies' tokens, beside other programs and the accidents of cards.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using testing::Identity;
using testing::make_identity;
using testing::SoftwareCard;
using OtherProgram = testing::PlayedReaders::OtherProgram;
using Command = SoftwareCard::Command;
using Answer = SoftwareCard::Answer;

constexpr const char* PIN = "12345678";
constexpr const char* TOKEN_HELD =
    "chương trình khác đang giữ USB token; hãy đóng chương trình đó rồi thử lại";

class TokenReadersTest : public ::testing::Test {
 protected:
  TokenReadersTest() {
    readers.insert("mine", card);
    readers.insert("theirs", their_card);
    adapter = adapter_with(300ms);
  }

  std::unique_ptr<DriverAdapter> adapter_with(Milliseconds patience) {
    DriverRegistry registry({readers.road()});
    registry.append({"viri", [](const Certificate&) { return true; }});
    return std::make_unique<DriverAdapter>(std::move(registry), system_time, patience);
  }

  void TearDown() override { readers.let("theirs", OtherProgram::absent); }

  using Companies = std::vector<std::string>;
  static Companies companies_of(const std::vector<TokenCertificateEntry>& tokens) {
    Companies companies;
    for (const auto& token : tokens) companies.push_back(token.company_name);
    return companies;
  }
  Companies list() {
    const auto tokens = runtime.run(adapter->list_tokens());
    return tokens ? companies_of(*tokens) : Companies{tokens.error().message};
  }
  TokenSurvey survey() { return runtime.run(adapter->survey_tokens(false)); }
  Companies surveyed() { return companies_of(survey().tokens.value()); }

  Task<Result<TokenSignature>> signature(const Identity& identity) {
    return adapter->sign_sha256_digest("viri:" + ascii_lower(identity.certificate.sha256_fingerprint()),
                                       digest, SecretText::copy_of(PIN));
  }
  std::string sign(const Identity& identity) {
    const auto made = runtime.run(signature(identity));
    return made ? "signed" : made.error().message;
  }

  Identity me = make_identity({.common_name = "A"}, 0), them = make_identity({.common_name = "B"}, 1);
  SoftwareCard card{{{me}}, PIN}, their_card{{{them}}, PIN};
  const Sha256 digest = sha256(as_bytes("tờ khai"));
  testing::PlayedReaders readers;
  Runtime runtime{2, {.threads = 6}};
  std::unique_ptr<DriverAdapter> adapter;
};

const auto SPOILT = [](const Command&, Answer& answer) { answer = {{}, 0x6F00}; };

TEST_F(TokenReadersTest, are_read_side_by_side) {
  std::latch both(2);
  for (SoftwareCard* one : {&card, &their_card})
    one->set_faults({.in_answer = [&, begun = false](const Command&, Answer&) mutable {
      if (!std::exchange(begun, true)) both.arrive_and_wait();
    }});
  EXPECT_THAT(list(), ElementsAre("A", "B"));
}

TEST_F(TokenReadersTest, do_not_stand_in_each_others_way) {
  struct Situation {
    const char* name;
    OtherProgram program;
    std::function<void(const Command&, Answer&)> fault;
    const char* trouble;
    bool may_pass;
  };
  for (const Situation& is :
       {Situation{"kept in a transaction", OtherProgram::in_transaction, {}, TOKEN_HELD, true},
        {"taken by one program", OtherProgram::alone_with_the_card, {}, TOKEN_HELD, true},
        {"unreadable", OtherProgram::absent, SPOILT, "token master file was not found", false}}) {
    SCOPED_TRACE(is.name);
    readers.insert("theirs", their_card);
    readers.let("theirs", is.program);
    their_card.set_faults({.in_answer = is.fault});
    EXPECT_THAT(list(), ElementsAre("A"));
    EXPECT_EQ(sign(me), "signed");
    EXPECT_THAT(surveyed(), ElementsAre("A"));
    EXPECT_EQ(survey().trouble, is.trouble);
    EXPECT_TRUE(testing::wait_until([&] { return survey().may_grow == is.may_pass; }));

    their_card.set_faults({});
    readers.let("theirs", OtherProgram::absent);
    const int connections = readers.connections("theirs");
    const bool comes_back =
        testing::wait_until([&] { return surveyed().size() == 2; }, is.may_pass ? 60s : 2s);
    EXPECT_EQ(comes_back, is.may_pass);
    if (!comes_back)
      EXPECT_EQ(readers.connections("theirs"), connections) << "a card that is not for us is left in peace";
  }
}

// Its own program takes it for itself again and again, and our readings come in between.
TEST_F(TokenReadersTest, are_left_alone_for_good_when_they_are_not_for_us) {
  their_card.set_faults({.in_answer = [&](const Command&, Answer& answer) {
    answer = {{}, 0x6F00};
    readers.let("theirs", OtherProgram::alone_with_the_card);
  }});
  EXPECT_TRUE(testing::wait_until(
      [&] {
        readers.let("theirs", OtherProgram::absent);
        return !survey().may_grow;
      },
      20s));
  EXPECT_EQ(their_card.tally().channels, 3);
}

TEST_F(TokenReadersTest, keep_what_they_hold_when_a_reading_fails) {
  ASSERT_THAT(list(), ElementsAre("A", "B"));
  their_card.set_faults({.in_answer = SPOILT});
  EXPECT_THAT(list(), ElementsAre("A", "B"));
  their_card.set_faults({});
  readers.let("theirs", OtherProgram::in_transaction);
  EXPECT_THAT(list(), ElementsAre("A", "B"));
  EXPECT_EQ(sign(them), TOKEN_HELD);
  EXPECT_EQ(survey().trouble, "");
  readers.let("theirs", OtherProgram::absent);
  EXPECT_TRUE(testing::wait_until([&] { return sign(them) == "signed"; }));
}

TEST_F(TokenReadersTest, outlive_one_disturbed_answer) {
  adapter = adapter_with(1h);
  for (const int number : {1, 4, 9}) {  // while it is opened, while it is read, just before the PIN
    int answers = 0;
    const auto spoil_one = [&](const Command&, Answer& answer) {
      if (++answers == number) answer = {{}, 0x6F00};
    };
    readers.insert("theirs", their_card);
    their_card.set_faults({.in_answer = spoil_one});
    EXPECT_THAT(list(), ElementsAre("A", "B")) << number;
    answers = 0;
    EXPECT_EQ(sign(them), "signed") << number;
    their_card.set_faults({});
  }
}

TEST_F(TokenReadersTest, are_read_again_when_the_certificate_was_renewed) {
  list();
  bool is_told = false;
  adapter->when_outdated([&] { is_told = true; });
  const Identity renewed = make_identity({.common_name = "B 2027"}, 2);
  SoftwareCard contents({{renewed}}, PIN);
  readers.renew("theirs", contents);
  EXPECT_THAT(surveyed(), ElementsAre("A", "B"));
  EXPECT_EQ(sign(them), "USB token không còn tồn tại hoặc đã bị rút");
  EXPECT_EQ(contents.tally().pins_presented, 0);
  EXPECT_TRUE(is_told);
  EXPECT_THAT(surveyed(), ElementsAre("A", "B 2027"));
}

// After a loss of power readers get their names anew, and the daemon may be done with it before anybody
// looks.
TEST_F(TokenReadersTest, sign_also_when_they_have_changed_places) {
  for (const bool one_is_seen_to_come : {false, true}) {
    readers.insert("mine", card);
    readers.insert("theirs", their_card);
    ASSERT_THAT(list(), ElementsAre("A", "B"));
    readers.renew("mine", their_card);
    one_is_seen_to_come ? readers.insert("theirs", card) : readers.renew("theirs", card);
    EXPECT_THAT(surveyed(), ::testing::UnorderedElementsAre("A", "B"));
    EXPECT_EQ(sign(me), "signed");
    EXPECT_EQ(sign(them), "signed");
  }
}

TEST_F(TokenReadersTest, spend_no_pin_try_for_a_caller_who_has_gone) {
  list();
  readers.let("theirs", OtherProgram::in_transaction);
  EXPECT_FALSE(runtime.run(with_limit(100ms, signature(them))));
  EXPECT_EQ(sign(them), TOKEN_HELD);
  readers.let("theirs", OtherProgram::absent);
  EXPECT_THAT(list(), ElementsAre("A", "B"));
  EXPECT_EQ(their_card.tally().pins_presented, 0);
}

// Whatever others do there: each login and each signature begins with a look at all tokens.
TEST_F(TokenReadersTest, are_not_waited_for_once_they_are_known) {
  adapter = adapter_with(1h);
  ASSERT_THAT(list(), ElementsAre("A", "B"));
  readers.let("theirs", OtherProgram::in_transaction);
  Companies companies;
  TaskHandle looking = runtime.spawn([](auto list, Companies& companies) -> Task<> {
    companies = companies_of((co_await std::move(list)).value());
  }(adapter->list_tokens(), companies));
  ASSERT_TRUE(testing::wait_until([&] { return looking.finished().fired(); }));
  EXPECT_THAT(companies, ElementsAre("A", "B"));
}

// A batch takes minutes.
TEST_F(TokenReadersTest, stay_on_the_list_while_they_sign) {
  list();
  std::atomic<bool> signs = false, may_go_on = false;
  card.set_faults({.in_answer = [&](const Command& command, Answer&) {
    if (command.instruction != 0x2A) return;
    signs = true;
    testing::wait_until([&] { return may_go_on.load(); });
  }});
  std::vector<TaskHandle> mine(2);
  std::atomic<int> made = 0;
  for (TaskHandle& task : mine)
    task = runtime.spawn([](auto signature, auto& made) -> Task<> {
      made += (co_await std::move(signature)).has_value();
    }(signature(me), made));
  ASSERT_TRUE(testing::wait_until([&] { return signs.load(); }));
  readers.insert("theirs", their_card);
  EXPECT_THAT(list(), ElementsAre("A", "B"));
  EXPECT_EQ(sign(them), "signed");
  std::this_thread::sleep_for(400ms);  // longer than anybody waits for another program
  may_go_on = true;
  for (TaskHandle& task : mine) runtime.run(task.finished().wait());
  EXPECT_EQ(made, 2) << "our own operations are waited for";
}

TEST_F(TokenReadersTest, are_waited_for_while_they_are_silent_when_nobody_else_has_the_certificate) {
  adapter = adapter_with(1h);
  their_card.oversleep(3);
  their_card.reset();
  EXPECT_THAT(list(), ElementsAre("A"));
  EXPECT_EQ(sign(them), "signed");
  EXPECT_THAT(list(), ElementsAre("A", "B"));
}

// The person sees that a token is missing, and looks again. A card in the wrong way round is missed by
// nobody, however often a page wants the list.
TEST_F(TokenReadersTest, are_found_when_they_wake_late_and_left_alone_when_they_never_do) {
  constexpr int FOR_GOOD = 1'000'000;
  their_card.oversleep(FOR_GOOD);
  their_card.reset();
  ASSERT_TRUE(testing::wait_until([&] {
    EXPECT_THAT(surveyed(), ElementsAre("A"));
    return readers.connections("theirs") == 10;
  }));
  for (int i = 0; i < 100; ++i) EXPECT_THAT(list(), ElementsAre("A"));
  EXPECT_LE(readers.connections("theirs"), 17);

  their_card.oversleep(0);
  EXPECT_TRUE(testing::wait_until([&] { return list().size() == 2; }));
}

TEST_F(TokenReadersTest, take_one_thread_however_many_ask) {
  readers.let("theirs", OtherProgram::in_transaction);
  std::vector<TaskHandle> listings(200);
  for (TaskHandle& listing : listings)
    listing = runtime.spawn([](auto list) -> Task<> { co_await std::move(list); }(adapter->list_tokens()));
  for (TaskHandle& listing : listings) runtime.run(listing.finished().wait());
  EXPECT_EQ(readers.connections("theirs"), 1);
}

TEST_F(TokenReadersTest, turn_a_bug_into_an_error) {
  list();
  card.set_faults({.in_answer = [](const Command&, Answer&) { throw std::runtime_error("card is broken"); }});
  EXPECT_EQ(sign(me), "blocking signer worker failed: card is broken");
}

}  // namespace
}  // namespace vezuz_izev
