#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/end_to_end/desk.hpp"

// The whole road, with nothing played but the card: a page in a browser, the agent and its window, the PC/SC
// daemon.
namespace vezuz_izev {
namespace {

using namespace testing;

constexpr std::string_view PIN = "12345678";

class WholeRoad : public ::testing::Test {
 protected:
  static void SetUpTestSuite() {
    ASSERT_EQ(Companion({program("make-local-tls")}).wait(), 0);
    runtime = std::make_unique<Runtime>();
    pages = std::make_unique<PageServer>(*runtime, END_TO_END_FOLDER "/page");
    agent = std::make_unique<Companion>(std::vector<std::string>{program("vezuz_izev")});
    person.wait_for_window();
    browser = std::make_unique<Browser>();
    browser->open(pages->address() + "/index.html");
  }

  static void TearDownTestSuite() {
    browser.reset();
    agent.reset();
    pages.reset();
    runtime.reset();
  }

  void TearDown() override {
    if (HasFailure()) fmt::print("the agent said:\n{}\n", agent->output());
  }

  // Presses a button of the page, leaves the window to `decide`, and returns what the page then says.
  static std::string press(std::string_view button, const std::function<void()>& decide = [] {}) {
    EXPECT_EQ(state_becomes("ready"), "ready");
    browser->run(fmt::format(
        "document.getElementById('log').replaceChildren(); document.getElementById('{}').click();", button));
    std::this_thread::sleep_for(
        std::chrono::milliseconds(500));  // a person needs longer to look at the dialog
    decide();
    state_becomes("ready");
    const Json said = browser->run("return document.getElementById('log').innerText;");
    return said.text() ? *said.text() : "";
  }

  static std::string state_becomes(std::string_view wanted) {
    std::string state;
    wait_until([&] {
      const Json text = browser->run("return document.getElementById('state').textContent;");
      state = text.text() ? *text.text() : "";
      return state == wanted;
    });
    return state;
  }

  static void approve() {
    person.type(PIN);
    person.press("Return");
  }

  static inline std::unique_ptr<Runtime> runtime;
  static inline std::unique_ptr<PageServer> pages;
  static inline std::unique_ptr<Companion> agent;
  static inline std::unique_ptr<Browser> browser;
  static inline Person person;
};

TEST_F(WholeRoad, a_page_lists_the_token_and_has_a_pdf_and_a_digest_signed) {
  EXPECT_THAT(press("tokens", [] { person.press("Return"); }), ::testing::HasSubstr("serial"));
  EXPECT_THAT(press("pdf", approve), ::testing::HasSubstr("and verified"));
  EXPECT_THAT(press("digest", approve), ::testing::HasSubstr("and verified"));
}

TEST_F(WholeRoad, the_page_learns_of_a_refusal_and_of_a_wrong_pin) {
  EXPECT_THAT(press("digest", [] { person.press("Escape"); }), ::testing::HasSubstr("signing_rejected"));
  EXPECT_THAT(press("digest",
                    [] {
                      person.type("99999999");
                      person.press("Return");
                    }),
              ::testing::HasSubstr("pin_incorrect"));
}

TEST_F(WholeRoad, a_second_start_shows_the_first_ones_window) {
  Companion second({program("vezuz_izev")});
  EXPECT_EQ(second.wait(), 0);
  EXPECT_FALSE(agent->has_ended());
}

}  // namespace
}  // namespace vezuz_izev
