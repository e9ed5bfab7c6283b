#include <gmock/gmock.h>

#include "tests/support/home.hpp"
#include "tests/support/release_service.hpp"
#include "tests/support/waiting.hpp"
#include "updates/updates.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;
using namespace testing;
using ::testing::StartsWith;

constexpr const char* WRONG_HASH = "downloaded installer failed SHA-256 verification";
constexpr const char* WRONG_SIZE = "downloaded installer size does not match the GitHub release";

class Updater : public HomeTest {
 protected:
  void SetUp() override {
    if (!StandIn::is_possible()) GTEST_SKIP() << "no private network here";
  }

  // The version, "none", or the error's text.
  static std::string told(const Result<std::optional<StagedUpdate>>& outcome) {
    if (!outcome) return outcome.error().message;
    return *outcome ? (*outcome)->version : "none";
  }
  std::string check(const Publication& release = {}) {
    const ReleaseService service(release);
    return told(run_auto_update(state));
  }

  const fs::path state = home / "client.sqlite";
  const fs::path pending = home / "updates/pending.json";
  const fs::path installer = home / "updates/v2026.09.01.1" / INSTALLER_NAME;
};

TEST_F(Updater, stages_a_newer_release_once_and_for_its_user_only) {
  EXPECT_EQ(check({.version = "2026.08.02.1"}), "none");
  EXPECT_EQ(told(load_staged_update(state)), "none");
  EXPECT_TRUE(fs::is_empty(home));

  const Publication release;
  const ReleaseService service(release);
  write(installer.native() + ".part", "left by a power cut");
  ASSERT_EQ(told(run_auto_update(state)), "2026.09.01.1");
  EXPECT_EQ(read(installer), release.installer);
  EXPECT_EQ(read(pending),
            R"({"schemaVersion":1,"releaseVersion":"2026.09.01.1","assetName":"direr-linux-amd64.deb",)"
            R"("sha256":")" +
                release.checksum() + R"(","size":300000})");
  for (const fs::path& file : {pending, installer}) {
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600)) << file;
    EXPECT_EQ(fs::status(file.parent_path()).permissions(), fs::perms(0700)) << file;
  }
  const HttpHeaders asked = service.api.requests().at(0).headers;
  EXPECT_EQ(asked.first("user-agent"), "vezuz-izev-auto-updater");
  EXPECT_EQ(asked.first("accept"), "application/vnd.github+json");
  EXPECT_EQ(asked.first("x-github-api-version"), "2022-11-28");

  EXPECT_EQ(told(run_auto_update(state)), "none");
  EXPECT_EQ(service.store.requests().size(), 1);
}

TEST_F(Updater, keeps_what_was_staged_when_a_download_goes_wrong) {
  ASSERT_EQ(check({.version = "2026.08.15.1"}), "2026.08.15.1");
  const std::pair<HttpResponse, std::string> downloads[] = {
      {{.body = std::string(300'000, 'x')}, WRONG_HASH},
      {{.body = std::string(299'999, 'i')}, WRONG_SIZE},
      {{.body = std::string(300'001, 'i')}, WRONG_SIZE},
      {{.status = 404}, "HTTP error: 404 Not Found"},
      {redirect_to("http://store.example/installer"), "HTTP error: Protocol \"http\""},
      {redirect_to("https://store.example/installer"), "HTTP error: Maximum (5) redirects"},
  };
  for (const auto& [answer, fault] : downloads) {
    EXPECT_THAT(check({.download = get("/installer", answer)}), StartsWith(fault));
    EXPECT_TRUE(fs::is_empty(installer.parent_path())) << fault;
    EXPECT_EQ(told(load_staged_update(state)), "2026.08.15.1");
  }
  EXPECT_EQ(check(), "2026.09.01.1");
  EXPECT_TRUE(fs::exists(home / "updates/v2026.08.15.1" / INSTALLER_NAME));
}

TEST_F(Updater, stages_nothing_of_a_download_that_breaks_off) {
  const HttpResponse first_piece{.headers = {{"transfer-encoding", "chunked"}}, .body = "4\r\niiii\r\n"};
  std::optional<ReleaseService> service(Publication{.download = get("/installer", first_piece)});
  auto outcome = std::async(std::launch::async, [&] { return told(run_auto_update(state)); });
  EXPECT_TRUE(wait_until([&] { return read(installer.native() + ".part") == "iiii"; }));
  service.reset();
  EXPECT_THAT(outcome.get(), StartsWith("I/O error: "));
  EXPECT_TRUE(fs::is_empty(installer.parent_path()));
  EXPECT_FALSE(fs::exists(pending));
}

TEST_F(Updater, names_damage_to_what_is_staged_and_stages_the_release_anew) {
  const auto changed = [&](std::string before, std::string after) {
    return [=, this] {
      std::string record = read(pending);
      write(pending, record.replace(record.find(before), before.size(), after));
    };
  };
  const std::string invalid = "invalid staged update metadata: ";
  const std::pair<std::function<void()>, std::string> damages[] = {
      {[&] { write(pending, ""); }, invalid + "pending.json is invalid"},
      {[&] { write(pending, std::string(65'537, ' ')); }, "I/O error: file exceeds size limit"},
      {changed(":1,", ":2,"), invalid + "unsupported pending schema"},
      {changed("2026.09.01.1", "../.."), invalid + "invalid pending release version"},
      {changed("2026.09.01.1", "2026.9.1.1"), "none"},
      {changed("2026.09.01.1", "2026.08.02.1"), "none"},
      {changed("direr", "../direr"), invalid + "pending asset does not match this platform"},
      {changed(R"("sha256":")", R"("sha256":"00)"), invalid + "pending SHA-256 is invalid"},
      {[&] { fs::remove(installer); }, "I/O error: No such file or directory"},
      {[&] { write(installer, std::string(300'000, 'x')); }, WRONG_HASH},
      {[&] {
         fs::rename(installer, home / "moved");
         fs::create_symlink(home / "moved", installer);
       },
       WRONG_SIZE},
  };
  const ReleaseService service;
  ASSERT_EQ(told(run_auto_update(state)), "2026.09.01.1");
  for (const auto& [damage, fault] : damages) {
    damage();
    EXPECT_EQ(told(load_staged_update(state)), fault);
    EXPECT_EQ(told(run_auto_update(state)), "2026.09.01.1") << fault;
  }
}

TEST_F(Updater, writes_only_into_a_directory_of_its_own) {
  const ReleaseService service;
  fs::create_directory_symlink(home, home / "updates");
  EXPECT_EQ(told(run_auto_update(state)), "I/O error: update path is not a private directory");
  EXPECT_EQ(told(run_auto_update("client.sqlite")),
            "invalid staged update metadata: state path has no parent");
}

TEST_F(Updater, opens_only_the_installer_that_it_has_verified) {
  ASSERT_EQ(check(), "2026.09.01.1");
  const StagedUpdate update = load_staged_update(state).value().value();
  set("PATH", home);
  EXPECT_EQ(open_installer(update).error().message,
            "cannot open the downloaded installer: No such file or directory");

  write(home / "xdg-open", "#!/bin/sh\necho \"$@\" >> \"$HOME/opened\"\n");
  fs::permissions(home / "xdg-open", fs::perms::owner_all);
  for (const std::size_t size : {300'000, 1}) {
    write(installer, std::string(size, 'x'));
    EXPECT_EQ(open_installer(update).error().message, WRONG_HASH);
  }
  write(installer, Publication().installer);
  EXPECT_TRUE(open_installer(update));
  EXPECT_TRUE(wait_until([&] { return read(home / "opened") == installer.native() + "\n"; }));
}

TEST_F(Updater, is_switched_off_by_five_words) {
  for (const auto& [value, disabled] :
       {std::pair{" yes ", true}, {"1", true}, {"TRUE", true}, {"Yes", false}, {"on", false}, {"", false}}) {
    set("VEZUZ_IZEV_AUTO_UPDATE_DISABLED", value);
    EXPECT_EQ(auto_update_disabled(), disabled) << value;
  }
}

}  // namespace
}  // namespace vezuz_izev
