#include "signing/store_upkeep.hpp"

#include <gmock/gmock.h>

#include "tests/signing/state_file.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::ElementsAre;

void insert(SignerStore& store, std::string id, SigningRequestState state,
            std::string origin = "https://a.vn") {
  ASSERT_TRUE(
      store.insert_signing_request({.id = std::move(id), .origin = std::move(origin), .state = state}));
}

TEST(StoreUpkeep, closes_what_an_earlier_run_left_open_and_nothing_else) {
  const StateFile file;
  const auto earlier = SignerStore::open(file.path()).value();
  insert(*earlier, "done", SigningRequestState::succeeded);
  insert(*earlier, "module", SigningRequestState::signing, "PKCS#11 · Trình đọc PDF");
  insert(*earlier, "signed?", SigningRequestState::signing);
  insert(*earlier, "asked", SigningRequestState::pending_confirmation);

  const auto store = SignerStore::open(file.path()).value();
  insert(*store, "new", SigningRequestState::signing);
  Runtime runtime;
  runtime.spawn(keep_up_store(store));
  EXPECT_TRUE(wait_until([&] { return store->find_request("signed?").value()->resolved_at.has_value(); }));
  EXPECT_THAT(file.run("SELECT id, state, error_code FROM signing_requests ORDER BY rowid"),
              ElementsAre("done|succeeded|-", "module|signing|-", "signed?|failed|completion_unconfirmed",
                          "asked|failed|request_cancelled", "new|signing|-"));
}

TEST(StoreUpkeep, forgets_all_but_the_newest_requests_that_were_asked_and_left) {
  const StateFile file;
  const auto store = SignerStore::open(file.path()).value();
  // Every hundredth was signed, and every hundredth refused by the token.
  file.run(R"(
    CREATE TEMP TABLE n AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 15000) SELECT i FROM n;
    INSERT INTO signing_requests SELECT 'r' || i, 'c', 'o', 't', 'D', NULL,
      iif(i % 100 = 1, 'succeeded', 'failed'), '2026', '2026', NULL,
      CASE i % 100 WHEN 1 THEN NULL WHEN 2 THEN 'pin_incorrect' ELSE 'request_cancelled' END FROM n;
    INSERT INTO audit_log (event, subject, details_json, created_at) SELECT 'e', 'r' || i, '{}', '2026' FROM n;)");

  Runtime runtime;
  runtime.spawn(keep_up_store(store));
  EXPECT_TRUE(wait_until([&] { return file.run("SELECT count(*) FROM signing_requests").at(0) == "10300"; }));
  EXPECT_THAT(
      file.run("SELECT error_code, count(*), min(rowid), max(rowid) FROM signing_requests GROUP BY 1"),
      ElementsAre("-|150|1|14901", "pin_incorrect|150|2|14902", "request_cancelled|10000|4797|15000"));
  EXPECT_THAT(file.run("SELECT count(*), sum(subject IN (SELECT id FROM signing_requests)) FROM audit_log"),
              ElementsAre("10300|10300"));
}

}  // namespace
}  // namespace vezuz_izev
