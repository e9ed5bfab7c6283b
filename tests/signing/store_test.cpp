#include "signing/store.hpp"

#include <gmock/gmock.h>

#include "tests/signing/state_file.hpp"

namespace vezuz_izev {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::StateFile;
using ::testing::UnorderedElementsAre;
using namespace std::chrono_literals;

constexpr char ORIGIN[] = "https://portal.example";

// Steps by a second at each look, from 2026-03-01T08:00:00Z, so that every row has a time of its own.
struct SteppingClock {
  std::shared_ptr<UtcTime> now = std::make_shared<UtcTime>(parse_rfc3339("2026-03-01T08:00:00Z").value());
  UtcTime operator()() const { return std::exchange(*now, *now + 1s); }
};

NewSigningRequest request(std::string id, std::string client_request_id = "c1", std::string origin = ORIGIN) {
  return {.id = std::move(id),
          .client_request_id = std::move(client_request_id),
          .origin = std::move(origin),
          .token_id = "viri:1",
          .digest_sha256 = "AB"};
}

std::string found_id(const Result<std::optional<SigningRequestRecord>>& found) {
  return found && *found ? (*found)->id : "none";
}

TEST(StoreFile, is_private_and_ends_at_the_current_schema) {
  const StateFile file;
  const auto store = SignerStore::open(file.path()).value();
  ASSERT_TRUE(store->record_website_pairing(ORIGIN));

  for (const auto& entry : std::filesystem::directory_iterator(file.path().parent_path()))
    EXPECT_EQ(entry.status().permissions(), std::filesystem::perms(0600)) << entry.path();
  EXPECT_THAT(file.run("PRAGMA user_version; PRAGMA journal_mode;"), ElementsAre("2", "wal"));
  EXPECT_THAT(file.run("SELECT name FROM sqlite_master WHERE name NOT LIKE 'sqlite%' ORDER BY name"),
              ElementsAre("audit_log", "signing_requests", "signing_requests_client_request_latest",
                          "signing_requests_created_at", "token_website_permissions", "website_permissions"));
}

TEST(StoreFile, keeps_the_requests_of_the_first_schema_in_their_order) {
  const StateFile file;
  file.run(R"(
    CREATE TABLE website_permissions (origin TEXT PRIMARY KEY NOT NULL, enabled INTEGER NOT NULL, paired_at TEXT NOT NULL);
    CREATE TABLE signing_requests (id TEXT PRIMARY KEY, client_request_id TEXT, origin TEXT, token_id TEXT,
      digest_sha256 TEXT, description TEXT, state TEXT, created_at TEXT, resolved_at TEXT, result_json TEXT,
      error_code TEXT, UNIQUE (origin, client_request_id));
    CREATE TABLE audit_log (sequence INTEGER PRIMARY KEY AUTOINCREMENT, event TEXT NOT NULL, subject TEXT NOT NULL,
      details_json TEXT NOT NULL, created_at TEXT NOT NULL);
    INSERT INTO signing_requests VALUES ('z', 'c1', 'o', 't', 'D', 'mô tả', 'failed', '2025', '2026', NULL, 'e');
    INSERT INTO signing_requests VALUES ('a', 'c2', 'o', 't', 'D', NULL, 'succeeded', '2025', '2026', '{}', NULL);
    PRAGMA user_version = 1;)");

  const auto store = SignerStore::open(file.path()).value();
  EXPECT_THAT(
      file.run("PRAGMA user_version; SELECT * FROM signing_requests ORDER BY rowid;"),
      ElementsAre("2", "z|c1|o|t|D|mô tả|failed|2025|2026|-|e", "a|c2|o|t|D|-|succeeded|2025|2026|{}|-"));
  EXPECT_TRUE(store->insert_signing_request(request("b", "c2", "o")));  // an identifier may come again
}

TEST(StoreFile, of_a_newer_program_is_refused_untouched) {
  const StateFile file;
  file.run("CREATE TABLE later (x); PRAGMA user_version = 3;");
  const std::string before = file.bytes();

  const auto store = SignerStore::open(file.path());
  ASSERT_FALSE(store);
  EXPECT_EQ(store.error().code, "schema_too_new");
  EXPECT_EQ(store.error().message, "database schema version 3 is newer than supported version 2");
  EXPECT_EQ(file.bytes(), before);
}

TEST(StoreFile, that_is_damaged_is_told_apart_and_makes_way_for_a_new_one_when_renamed) {
  using Damage = std::function<void(const StateFile&, std::fstream&)>;
  const std::string noise(4096, '?');
  for (const auto& [name, damage] : std::initializer_list<std::pair<const char*, Damage>>{
           {"another kind of file", [&](auto&, auto& bytes) { bytes << noise; }},
           {"cut short", [](auto& file, auto&) { std::filesystem::resize_file(file.path(), 9000); }},
           {"without a table", [](auto& file, auto&) { file.run("DROP TABLE signing_requests"); }},
           {"with a spoilt index", [&](auto& file, auto& bytes) {
              const auto pages = file.run("SELECT rootpage FROM sqlite_master WHERE name LIKE '%_latest'");
              bytes.seekp((std::stoi(pages.at(0)) - 1) * 4096) << noise;
            }}}) {
    SCOPED_TRACE(name);
    const StateFile file;
    ASSERT_TRUE(SignerStore::open(file.path()));
    {
      std::fstream bytes(file.path(), std::ios::in | std::ios::out | std::ios::binary);
      damage(file, bytes);
    }
    const std::string before = file.bytes();
    const auto store = SignerStore::open(file.path());
    EXPECT_EQ(store ? "opened" : store.error().code, "damaged");
    EXPECT_EQ(file.bytes(), before);

    std::filesystem::rename(file.path(), file.path().native() + ".old");
    EXPECT_TRUE(SignerStore::open(file.path()));
  }
}

TEST(StoreFile, tells_of_damage_that_only_a_request_meets) {
  const StateFile file;
  ASSERT_TRUE(SignerStore::open(file.path()));
  const auto pages = file.run("SELECT rootpage FROM sqlite_master WHERE name = 'audit_log'");
  std::fstream(file.path(), std::ios::in | std::ios::out | std::ios::binary)
          .seekp((std::stoi(pages.at(0)) - 1) * 4096)
      << std::string(4096, '?');

  const auto store = SignerStore::open(file.path()).value();
  EXPECT_FALSE(store->is_damaged());
  EXPECT_FALSE(store->insert_signing_request({.id = "r"}));
  EXPECT_TRUE(store->is_damaged());
}

TEST(StoreFile, is_named_literally) {
  const StateFile file;
  const auto folder = file.path().parent_path().parent_path(), before = std::filesystem::current_path();
  std::filesystem::current_path(folder);
  EXPECT_TRUE(SignerStore::open("file:x.sqlite"));
  std::filesystem::current_path(before);
  EXPECT_FALSE(std::filesystem::exists(folder / "x.sqlite"));
  EXPECT_GT(std::filesystem::file_size(folder / "file:x.sqlite"), 0);
}

TEST(StoreFile, takes_no_completion_for_a_request_that_has_ended) {
  const StateFile file;
  const auto store = SignerStore::open(file.path()).value();
  ASSERT_TRUE(store->insert_signing_request({.id = "r", .state = SigningRequestState::signing}));
  EXPECT_TRUE(store->complete_request("r", SigningRequestState::failed, {}, "pin_incorrect").value());
  EXPECT_FALSE(store->complete_request("r", SigningRequestState::succeeded, "{}").value());
  EXPECT_THAT(file.run("SELECT state, result_json FROM signing_requests"), ElementsAre("failed|-"));
  EXPECT_THAT(file.run("SELECT count(*) FROM audit_log"), ElementsAre("2"));
}

TEST(StoreFile, that_cannot_be_made_says_why) {
  const StateFile file;
  file.run("CREATE TABLE t (x)");
  EXPECT_EQ(SignerStore::open(file.path() / "below-a-file" / "s").error().code, "state_directory");
  EXPECT_THAT(SignerStore::open(file.path().parent_path()).error().message,
              HasSubstr(file.path().parent_path()));
}

TEST(Store, finds_the_newest_request_of_an_identifier) {
  const SteppingClock clock;
  const auto store = SignerStore::open(":memory:", clock).value();
  ASSERT_TRUE(store->insert_signing_request(request("z")));
  ASSERT_TRUE(store->insert_signing_request(request("y")));
  EXPECT_EQ(found_id(store->find_request_by_client_id(ORIGIN, "c1")), "y");
  EXPECT_EQ(found_id(store->find_request_by_client_id(ORIGIN, "c2")), "none");

  // Within one tick of the clock the one stored later counts.
  const auto still = SignerStore::open(":memory:", [now = clock()] { return now; }).value();
  for (const char* id : {"b", "c", "a"}) ASSERT_TRUE(still->insert_signing_request(request(id)));
  EXPECT_EQ(found_id(still->find_request_by_client_id(ORIGIN, "c1")), "a");
  EXPECT_EQ(still->list_recent_requests(2).value().back().id, "c");
}

TEST(Store, keeps_result_and_error_that_an_update_leaves_out_but_a_success_has_none) {
  const StateFile file;
  const auto store = SignerStore::open(file.path(), SteppingClock()).value();
  ASSERT_TRUE(store->insert_signing_request(request("r")));
  const auto row = [&] {
    return file.run("SELECT state, resolved_at IS NULL, result_json, error_code FROM signing_requests").at(0);
  };
  ASSERT_TRUE(store->update_request_state("r", SigningRequestState::failed, "{}", "pin_incorrect"));
  ASSERT_TRUE(store->update_request_state("r", SigningRequestState::signing));
  EXPECT_EQ(row(), "signing|1|{}|pin_incorrect");
  ASSERT_TRUE(store->update_request_state("r", SigningRequestState::succeeded));
  EXPECT_EQ(row(), "succeeded|0|{}|-");
  EXPECT_THAT(
      file.run("SELECT event, subject, details_json FROM audit_log"),
      ElementsAre(R"(signing_request.created|r|{"digestSha256":"AB","origin":"https://portal.example",)"
                  R"("tokenId":"viri:1"})",
                  R"(signing_request.state_changed|r|{"errorCode":"pin_incorrect","state":"failed"})",
                  R"(signing_request.state_changed|r|{"errorCode":null,"state":"signing"})",
                  R"(signing_request.state_changed|r|{"errorCode":null,"state":"succeeded"})"));
}

TEST(Store, closes_only_what_is_still_open) {
  const StateFile file;
  const auto store = SignerStore::open(file.path()).value();
  struct Case {
    SigningRequestState state;
    bool person_may_cancel;
    bool guard_may_close;
  };
  for (const Case& c :
       {Case{SigningRequestState::pending_website_pairing, false, true},
        Case{SigningRequestState::pending_confirmation, true, true},
        Case{SigningRequestState::signing, false, true}, Case{SigningRequestState::succeeded, false, false},
        Case{SigningRequestState::rejected, false, false}, Case{SigningRequestState::failed, false, false}}) {
    for (const std::string by : {"person", "guard"}) {
      auto row = request(by + std::to_string(int(c.state)));
      row.state = c.state;
      ASSERT_TRUE(store->insert_signing_request(row));
      if (by == "person")
        EXPECT_EQ(store->cancel_pending_request(row.id).value(), c.person_may_cancel) << int(c.state);
      else
        EXPECT_EQ(store->fail_unfinished_request(row.id, "gone").value(), c.guard_may_close) << int(c.state);
    }
  }
  EXPECT_THAT(file.run("SELECT state, error_code, count(*) FROM signing_requests WHERE error_code IS NOT NULL"
                       " GROUP BY 1, 2"),
              ElementsAre("failed|gone|3", "rejected|cancelled_by_operator|1"));
  EXPECT_THAT(
      file.run("SELECT DISTINCT details_json FROM audit_log WHERE event = 'signing_request.state_changed'"),
      UnorderedElementsAre(R"({"errorCode":"cancelled_by_operator","state":"rejected"})",
                           R"({"errorCode":"gone","source":"request_drop_guard","state":"failed"})"));
}

TEST(Store, remembers_pairings_and_permissions) {
  const StateFile file;
  const auto store = SignerStore::open(file.path(), SteppingClock()).value();
  const auto orphan = store->grant_token_to_website(ORIGIN, "viri:1", false, true);
  ASSERT_FALSE(orphan);  // a permission needs its pairing
  EXPECT_EQ(orphan.error().code, "internal_error");
  EXPECT_THAT(orphan.error().message, HasSubstr("local signer state error: SQLite error: FOREIGN KEY"));
  EXPECT_THAT(file.run("SELECT * FROM audit_log"), IsEmpty());

  for (int i = 0; i < 2; ++i) ASSERT_TRUE(store->grant_token_to_website(ORIGIN, "viri:1", true, true));
  EXPECT_TRUE(store->website_is_paired(ORIGIN).value());
  EXPECT_TRUE(store->token_is_allowed_for_website(ORIGIN, "viri:1").value());
  EXPECT_FALSE(store->token_is_allowed_for_website(ORIGIN, "viri:2").value());

  // A repeated pairing is dated anew, a repeated permission keeps its first date; both are in the log.
  EXPECT_THAT(
      file.run("SELECT paired_at > created_at FROM website_permissions JOIN token_website_permissions"),
      ElementsAre("1"));
  EXPECT_THAT(
      file.run("SELECT event, details_json FROM audit_log"),
      ElementsAre("website.paired|{}", R"(website.token_allowed|{"origin":"https://portal.example"})",
                  "website.paired|{}", R"(website.token_allowed|{"origin":"https://portal.example"})"));

  file.run("UPDATE website_permissions SET enabled = 0");
  EXPECT_FALSE(store->website_is_paired(ORIGIN).value());
}

TEST(Store, fails_only_old_unfinished_requests_of_the_module) {
  UtcTime now = parse_rfc3339("2026-03-01T08:00:00Z").value();
  const auto store = SignerStore::open(":memory:", [&] { return now; }).value();
  constexpr char MODULE[] = "PKCS#11 · Trình đọc PDF";
  ASSERT_TRUE(store->insert_signing_request(request("old", "c", MODULE)));
  ASSERT_TRUE(store->insert_signing_request(request("website")));
  now += 1ms;
  ASSERT_TRUE(store->insert_signing_request(request("young", "c", MODULE)));

  now += 600s - 1ms;
  EXPECT_EQ(store->reconcile_pkcs11_requests().value(), 1);
  EXPECT_EQ(store->find_request("old").value()->error_code, "completion_unconfirmed");
  EXPECT_EQ(store->find_request("young").value()->state, SigningRequestState::pending_confirmation);
  EXPECT_EQ(store->find_request("website").value()->state, SigningRequestState::pending_confirmation);
  now += 1ms;
  EXPECT_EQ(store->reconcile_pkcs11_requests().value(), 1);
}

TEST(Store, does_all_of_an_operation_or_nothing) {
  const StateFile file;
  const auto store = SignerStore::open(file.path()).value();
  ASSERT_TRUE(store->insert_signing_request(request("r")));
  file.run("CREATE TRIGGER full BEFORE INSERT ON audit_log BEGIN SELECT RAISE(ABORT, 'log is full'); END");

  EXPECT_EQ(store->insert_signing_request(request("s")).error().message,
            "local signer state error: SQLite error: log is full");
  EXPECT_FALSE(store->update_request_state("r", SigningRequestState::succeeded));
  EXPECT_FALSE(store->fail_unfinished_request("r", "gone"));
  EXPECT_FALSE(store->record_website_pairing(ORIGIN));
  EXPECT_THAT(file.run("SELECT id, state FROM signing_requests; SELECT * FROM website_permissions"),
              ElementsAre("r|pending_confirmation"));

  file.run(
      "DROP TRIGGER full; CREATE TRIGGER full BEFORE INSERT ON token_website_permissions"
      " BEGIN SELECT RAISE(ABORT, 'full'); END");
  EXPECT_FALSE(store->grant_token_to_website(ORIGIN, "viri:1", true, true));
  EXPECT_FALSE(store->website_is_paired(ORIGIN).value());
  EXPECT_TRUE(store->record_website_pairing(ORIGIN));
}

TEST(Store, closes_what_a_full_disk_left_open_once_there_is_room) {
  const StateFile file;
  const auto store = SignerStore::open(file.path()).value();
  ASSERT_TRUE(store->insert_signing_request(request("r")));
  file.run("CREATE TRIGGER full BEFORE UPDATE ON signing_requests BEGIN SELECT RAISE(ABORT, 'full'); END");
  EXPECT_FALSE(store->fail_unfinished_request("r", "gone"));
  EXPECT_FALSE(store->reconcile_pkcs11_requests());
  file.run("DROP TRIGGER full");
  EXPECT_EQ(store->reconcile_pkcs11_requests().value(), 0);
  EXPECT_EQ(store->find_request("r").value()->error_code, "gone");
}

TEST(Store, reads_no_value_as_what_it_is_not) {
  const StateFile file;
  const auto store = SignerStore::open(file.path()).value();
  for (const auto& [damage, complaint] : std::initializer_list<std::pair<const char*, const char*>>{
           {"state = 'resting'", "database contains an unknown signing request state: resting"},
           {"digest_sha256 = x'4142'", "SQLite error: column digest_sha256 does not hold UTF-8 text"},
           {"description = CAST(x'FF' AS TEXT)",
            "SQLite error: column description does not hold UTF-8 text"}}) {
    file.run("DELETE FROM signing_requests");
    ASSERT_TRUE(store->insert_signing_request(request("r")));
    file.run(std::string("UPDATE signing_requests SET ") + damage);
    EXPECT_EQ(store_error_text(store->list_recent_requests(1).error()), complaint);
    EXPECT_EQ(store_error_text(store->find_request_by_client_id(ORIGIN, "c1").error()), complaint);
  }
}

}  // namespace
}  // namespace vezuz_izev
