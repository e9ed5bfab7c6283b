#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/end_to_end/desk.hpp"
#include "tests/support/screen.hpp"

// The whole road, with nothing played but the card: a page in a browser, the agent and its window, the PC/SC
// daemon.
namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::HasSubstr;

constexpr std::string_view PIN = "12345678";

class WholeRoad : public ::testing::Test {
 protected:
  static void SetUpTestSuite() {
    ASSERT_EQ(Companion({program("make-local-tls")}).wait(), 0);
    disk = std::make_unique<SmallDisk>(std::filesystem::path(getenv("HOME")) / ".local/state/vezuz_izev");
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
    disk.reset();
    pages.reset();
    runtime.reset();
  }

  void TearDown() override {
    if (HasFailure()) fmt::print("the agent said:\n{}\n", agent->output());
  }

  // Presses a button of the page.
  static void ask(std::string_view button) {
    EXPECT_EQ(state_becomes("ready"), "ready");
    browser->run(fmt::format(
        "document.getElementById('log').replaceChildren(); document.getElementById('{}').click();", button));
  }

  // The same; then leaves the window to `decide`, and returns what the page says.
  static std::string press(std::string_view button, const std::function<void()>& decide = [] {}) {
    ask(button);
    decide();
    state_becomes("ready");
    return log();
  }

  static std::string log() {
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

  static void approve() { person.answer_dialog("Return", PIN); }

  static inline std::unique_ptr<SmallDisk> disk;
  static inline std::unique_ptr<Runtime> runtime;
  static inline std::unique_ptr<PageServer> pages;
  static inline std::unique_ptr<Companion> agent;
  static inline std::unique_ptr<Browser> browser;
  static inline Person person;
};

TEST_F(WholeRoad, a_page_lists_the_token_and_has_a_pdf_and_a_digest_signed) {
  EXPECT_THAT(press("tokens", [] { person.agree(); }), HasSubstr("serial"));
  EXPECT_THAT(press("pdf", approve), HasSubstr("and verified"));
  EXPECT_THAT(press("digest", approve), HasSubstr("and verified"));
}

TEST_F(WholeRoad, the_page_learns_of_a_refusal_and_of_a_wrong_pin) {
  EXPECT_THAT(press("digest", [] { person.answer_dialog("Escape"); }), HasSubstr("signing_rejected"));
  EXPECT_THAT(press("digest", [] { person.answer_dialog("Return", "99999999"); }),
              HasSubstr("pin_incorrect"));
}

TEST_F(WholeRoad, the_page_takes_the_same_file_again_after_a_refusal) {
  for (const auto& [decide, said] :
       {std::pair{+[] { person.answer_dialog("Escape"); }, "signing_rejected"}, {approve, "and verified"}}) {
    state_becomes("ready");
    browser->choose_file("#file", END_TO_END_FOLDER "/page/sample.pdf");
    decide();
    EXPECT_TRUE(wait_until([&] { return log().contains(said); })) << log();
  }
}

TEST_F(WholeRoad, the_page_knows_which_of_two_companies_has_signed) {
  press("pdf", approve);
  tell_token("remove");
  {
    const Companion another_token({program("software-token"), "--reader", "2", "--certificate",
                                   "name=Công ty Khác; issuer=VIRI ROOT CA"});
    EXPECT_TRUE(wait_until([] { return press("tokens").contains("Công ty Khác"); }));
    EXPECT_THAT(press("digest", approve), HasSubstr("digest signed by"));
  }
  tell_token("insert");
  EXPECT_TRUE(wait_until([] {  // the daemon may be slow to notice that the other one has gone
    const std::string tokens = press("tokens");
    return tokens.contains("Công ty Thử Nghiệm") && !tokens.contains("Công ty Khác");
  }));
}

TEST_F(WholeRoad, a_locked_token_sends_its_holder_to_who_can_unlock_it) {
  tell_token("tries 0");
  EXPECT_THAT(press("digest", approve), HasSubstr("pin_blocked: USB token đã bị khóa"));
  tell_token("tries 5");
  EXPECT_THAT(press("digest", approve), HasSubstr("digest signed"));
}

TEST_F(WholeRoad, a_token_pulled_out_while_it_signs_is_welcome_again) {
  tell_token("fault unplug-at-signature");
  EXPECT_THAT(press("pdf", approve),
              HasSubstr("token_unavailable: USB token không còn tồn tại hoặc đã bị rút"));
  tell_token("fault none");
  tell_token("insert");
  EXPECT_TRUE(wait_until([] { return press("tokens").contains("serial"); }));
  EXPECT_THAT(press("pdf", approve), HasSubstr("and verified"));
}

TEST_F(WholeRoad, a_closed_page_takes_its_dialog_along) {
  ask("pdf");
  person.wait_for_dialog();
  browser->close_page();
  EXPECT_TRUE(wait_until(std::not_fn(something_takes_keys)));
  browser->open(pages->address() + "/index.html");
  EXPECT_THAT(press("pdf", approve), HasSubstr("and verified"));
}

TEST_F(WholeRoad, a_full_disk_stops_signatures_until_there_is_room) {
  disk->fill();
  EXPECT_THAT(press("digest"), HasSubstr("disk is full"));
  disk->make_room();
  EXPECT_THAT(press("digest",
                    [] {
                      person.wait_for_dialog();
                      disk->fill();
                      approve();
                    }),
              HasSubstr("disk is full"));
  disk->make_room();
  EXPECT_THAT(press("digest", approve), HasSubstr("digest signed"));
}

TEST_F(WholeRoad, the_browser_trusts_the_plug_ins_that_speak_tls) {
  for (const std::string_view address : {"localhost:4433/plugin", "localhost:4000/cmcplugin"}) {
    const Json event = browser->run(fmt::format(
        "const socket = new WebSocket('wss://{}');"
        "return new Promise((tell) => socket.onopen = socket.onerror = (event) => tell(event.type));",
        address));
    EXPECT_EQ(write_json(event), R"("open")") << address;
  }
}

TEST_F(WholeRoad, a_second_start_shows_the_first_ones_window) {
  Companion second({program("vezuz_izev")});
  EXPECT_EQ(second.wait(), 0);
  EXPECT_FALSE(agent->has_ended());
}

}  // namespace
}  // namespace vezuz_izev
