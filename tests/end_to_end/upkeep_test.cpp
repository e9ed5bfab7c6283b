#include <fmt/format.h>
#include <gmock/gmock.h>

#include <csignal>
#include <cstring>

#include "async/process.hpp"
#include "foundation/text.hpp"
#include "tests/end_to_end/desk.hpp"
#include "tests/support/home.hpp"
#include "tests/support/page.hpp"
#include "tests/support/release_service.hpp"
#include "tests/support/screen.hpp"

// What the agent does for itself: updates, telemetry, and getting its ports back.
namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;
using namespace testing;
using ::testing::ContainsRegex;
using ::testing::HasSubstr;

class Upkeep : public HomeTest {
 protected:
  void SetUp() override { ASSERT_EQ(Companion({program("make-local-tls")}).wait(), 0); }

  static std::vector<std::string> words_of(std::vector<std::string> command) {
    const std::string output = run_command({.arguments = std::move(command)}).value().output;
    const auto words = split_words(output);
    return {words.begin(), words.end()};
  }
  static std::vector<std::string> listeners(const std::string& port) {
    return words_of({"lsof", "-t", "-iTCP:" + port, "-sTCP:LISTEN"});
  }

  // Once the person sees what there is to press.
  void press_after_tabs(const std::function<bool()>& is_shown, int tabs) const {
    person.wait_for_window();
    ASSERT_TRUE(wait_until(is_shown));
    for (int i = 0; i < tabs; ++i) person.press("Tab");
    person.press("Return");
  }

  Person person;
};

TEST_F(Upkeep, a_release_found_in_one_run_is_offered_at_the_next_start_and_opened) {
  ASSERT_TRUE(StandIn::is_possible());
  const ReleaseService releases;
  const StandIn telemetry("telemetry.zarvo.example", {post("/v1/events", HttpResponse{})});
  set("VEZUZ_IZEV_TELEMETRY_DISABLED", std::nullopt);
  set("VEZUZ_IZEV_AUTO_UPDATE_DISABLED", std::nullopt);
  write(home / "bin/xdg-open", "#!/bin/sh\necho \"$@\" > \"$HOME/opened\"\n");
  fs::permissions(home / "bin/xdg-open", fs::perms::owner_all);
  set("PATH", (home / "bin").native() + ":" + getenv("PATH"));
  const fs::path updates = home / ".local/state/vezuz_izev/updates";
  {
    const Companion agent({program("vezuz_izev")});
    ASSERT_TRUE(wait_until([&] { return fs::exists(updates / "pending.json"); })) << agent.output();
    EXPECT_TRUE(wait_until([&] {
      return std::ranges::any_of(telemetry.requests(),
                                 [](const auto& sent) { return sent.body.contains("app_started"); });
    }));
  }

  Companion agent({program("vezuz_izev")});
  press_after_tabs(something_takes_keys, 1);  // past "later"
  EXPECT_EQ(agent.wait(), 0) << agent.output();
  const fs::path installer = updates / "v2026.09.01.1" / INSTALLER_NAME;
  EXPECT_TRUE(wait_until([&] { return read(home / "opened") == installer.native() + "\n"; }));
  EXPECT_EQ(releases.store.requests().size(), 1);
}

TEST_F(Upkeep, a_file_chooser_goes_with_its_page_and_with_the_agent) {
  Companion agent({program("vezuz_izev")});
  person.wait_for_window();
  const auto choosers = [] { return words_of({"pgrep", "--exact", "zenity"}).size(); };
  Runtime runtime;
  const auto ask_for_file = [&] {
    Page page = open_page(runtime, 8768, "/plugin/sign", {{"Origin", "https://dichvucong.gdt.gov.vn"}});
    page.send(R"({"CODE":"CHOOSE_FILE"})");
    EXPECT_TRUE(wait_until([&] { return choosers() == 1; }));
    return page;
  };
  ask_for_file().leave();
  EXPECT_TRUE(wait_until([&] { return choosers() == 0; }));

  const Page page = ask_for_file();
  agent.signal(SIGKILL);
  EXPECT_TRUE(wait_until([&] { return choosers() == 0; }));
}

TEST_F(Upkeep, one_button_frees_a_port_and_one_agent_comes_back_to_hold_it) {
  Companion occupant({"python3", "-m", "http.server", "--bind", "127.0.0.1", "27015"});
  ASSERT_TRUE(wait_until([] { return !listeners("27015").empty(); }));
  Companion agent({program("vezuz_izev")});
  press_after_tabs([] { return pixels_on_screen(palette::ACTION_RED) > 1000; }, 2);  // past the menu's button
  EXPECT_EQ(agent.wait(), 0) << agent.output();
  EXPECT_TRUE(occupant.has_ended());

  person.wait_for_window();
  const auto agents = words_of({"pgrep", "--exact", "vezuz_izev"});
  EXPECT_EQ(agents.size(), 1);
  EXPECT_EQ(listeners("27015"), agents);
  EXPECT_EQ(listeners("20004"), agents);
  for (const std::string& pid : listeners("20004")) kill(std::stoi(pid), SIGTERM);
  EXPECT_TRUE(wait_until([] { return listeners("20004").empty(); }));
}

TEST_F(Upkeep, whatever_ends_a_session_lets_the_agent_say_goodbye) {
  for (const int first : {SIGTERM, SIGINT, SIGHUP}) {
    Companion agent({"env", "--default-signal", program("vezuz_izev")});
    person.wait_for_window();
    agent.signal(first);
    EXPECT_TRUE(wait_until([&] {
      agent.signal(SIGHUP);  // comes on top when a terminal is closed or a person logs out
      return agent.has_ended();
    }));
    EXPECT_EQ(agent.wait(), 0) << strsignal(first) << ": " << agent.output();
  }

  Companion agent({"nohup", program("vezuz_izev")});
  person.wait_for_window();
  const std::string status = read(fmt::format("/proc/{}/status", agent.process()));
  EXPECT_THAT(status, ContainsRegex("SigIgn:\t[0-9a-f]*[13579bdf]\n"));  // the last bit is SIGHUP's
}

TEST_F(Upkeep, a_start_that_fails_says_what_leads_out) {
  const fs::path state = home / ".local/state/vezuz_izev/client.sqlite";
  write(state, "This is no database.");
  Companion damaged({program("vezuz_izev")});
  EXPECT_EQ(damaged.wait(), 1);
  EXPECT_THAT(damaged.output(), HasSubstr("File " + state.native() + " đã bị hỏng. Hãy đổi tên file đó"));
  fs::rename(state, home / "old.sqlite");

  set("MESA_GL_VERSION_OVERRIDE", "2.1");
  Companion without_opengl({program("vezuz_izev")});
  EXPECT_EQ(without_opengl.wait(), 1);
  EXPECT_THAT(without_opengl.output(), HasSubstr("Hãy cài gói libgl1 và libegl1"));
}

}  // namespace
}  // namespace vezuz_izev
