#include <gmock/gmock.h>

#include "tests/support/signing_setup.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using namespace std::chrono_literals;

std::string code_of(const Result<ConfirmationAnswer>& result) {
  return result ? "answered" : result.error().code;
}

class Confirmation : public ::testing::Test {
 protected:
  Result<ConfirmationAnswer> ask() {
    return runtime_.run(await_local_confirmation({.id = "d1", .pin_required = true}, *setup_.service, gone_));
  }

  SigningSetup setup_;
  CancellationSignal gone_;
  Runtime runtime_;
};

TEST_F(Confirmation, gives_the_answer_whatever_it_is) {
  EXPECT_EQ(take_confirmation_pin(ask().value()).value().view(), SigningSetup::PIN);
  setup_.user->follow([](auto&) { return refusal(); });
  EXPECT_FALSE(take_confirmation_pin(ask().value()));
  setup_.user->follow([](auto&) { return approval(""); });
  EXPECT_FALSE(take_confirmation_pin(ask().value()));
  EXPECT_THAT(setup_.user->dismissed(), IsEmpty());
}

TEST_F(Confirmation, ends_with_the_website_before_anything_else) {
  setup_.service->confirmation_timeout = 0ns;
  setup_.user->follow([this](auto&) {
    gone_.fire();
    std::this_thread::sleep_for(20ms);  // by now the time is up too
    return approval(SigningSetup::PIN);
  });
  EXPECT_EQ(code_of(ask()), "request_cancelled");
  EXPECT_THAT(setup_.user->dismissed(), ElementsAre("d1"));

  // Once the website has gone nobody is asked; a dialog of that name is closed all the same.
  EXPECT_EQ(code_of(ask()), "request_cancelled");
  EXPECT_EQ(setup_.user->dialogs().size(), 1u);
  EXPECT_THAT(setup_.user->dismissed(), ElementsAre("d1", "d1"));
}

TEST_F(Confirmation, ends_when_the_time_is_up_even_if_the_answer_is_there) {
  setup_.service->confirmation_timeout = 1ms;
  setup_.user->follow([](auto&) {
    std::this_thread::sleep_for(300ms);
    return approval(SigningSetup::PIN);
  });
  EXPECT_EQ(code_of(ask()), "signing_timeout");
  EXPECT_THAT(setup_.user->dismissed(), ElementsAre("d1"));
}

TEST_F(Confirmation, needs_a_window) {
  setup_.user->close_window();
  EXPECT_EQ(code_of(ask()), "confirmation_unavailable");
  EXPECT_THAT(setup_.user->dismissed(), IsEmpty());
}

Task<> ask_in_vain(std::shared_ptr<SigningService> service) {
  CancellationSignal never;
  ConfirmationRequest request{.id = "d1"};
  co_await await_local_confirmation(std::move(request), *service, never);
}

TEST_F(Confirmation, that_nobody_waits_for_is_closed) {
  setup_.user->follow([](auto&) { return std::nullopt; });
  {
    Runtime ending;
    auto abandoned = ending.spawn(ask_in_vain(setup_.service));
    ASSERT_TRUE(setup_.user->wait_for_dialogs(1));
    abandoned.cancel();
    runtime_.run(abandoned.finished().wait());
    EXPECT_THAT(setup_.user->dismissed(), ElementsAre("d1"));

    ending.spawn(ask_in_vain(setup_.service));
    ASSERT_TRUE(setup_.user->wait_for_dialogs(2));
  }
  EXPECT_THAT(setup_.user->dismissed(), ElementsAre("d1", "d1"));
}

TEST(UiCommands, wait_for_the_window_and_end_with_it) {
  const auto commands = std::make_shared<UiCommandQueue>();
  UiHandle window(commands);
  auto first = window.request_confirmation({.id = "d1"});
  window.notify_error("oops");

  int woken = 0;
  commands->set_waker([&] { ++woken; });
  auto second = window.request_confirmation({.id = "d2"});
  window.dismiss_confirmation("d2");
  EXPECT_EQ(woken, 2);

  auto taken = commands->take_all();
  ASSERT_EQ(taken.size(), 4u);
  EXPECT_EQ(std::get<NotifyError>(taken[1]).text, "oops");
  EXPECT_EQ(std::get<DismissConfirmation>(taken[3]).id, "d2");
  EXPECT_TRUE(std::get<Confirm>(taken[0]).reply.send(approval("1234")));
  EXPECT_EQ(first.take()->pin->view(), "1234");

  auto third = window.request_confirmation({.id = "d3"});
  commands->close();
  auto fourth = window.request_confirmation({.id = "d4"});
  taken.clear();
  for (auto* reply : {&second, &third, &fourth}) {
    EXPECT_TRUE(reply->settled().fired());
    EXPECT_FALSE(reply->take());
  }
}

}  // namespace
}  // namespace vezuz_izev
