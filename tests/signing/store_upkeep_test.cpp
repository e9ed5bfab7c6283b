#include "signing/store_upkeep.hpp"

#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "signing/signing.hpp"
#include "tests/signing/state_file.hpp"
#include "tests/support/signing_setup.hpp"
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

Task<> ask_for_signature(Caller caller) {
  std::ignore = co_await sign_digest(std::move(caller), base64(Sha256{}));
}

TEST(StoreUpkeep, forgets_all_but_the_newest_requests_that_nobody_answered) {
  const StateFile file;
  SigningSetup setup(file.path());
  Runtime runtime;
  const auto ask = [&](const std::string& name) {
    return runtime.spawn(ask_for_signature({.service = setup.service, .origin = "https://" + name}));
  };
  const auto see_end = [](TaskHandle asked) {
    EXPECT_TRUE(wait_until([&] { return asked.finished().fired(); }));
  };
  see_end(ask("signed"));
  setup.user->follow([](auto&) { return approval("0000"); });
  see_end(ask("wrong-pin"));
  setup.user->follow([](auto&) { return refusal(); });
  see_end(ask("refused"));

  setup.user->follow([](auto&) { return std::nullopt; });
  TaskHandle left = ask("left");
  ASSERT_TRUE(setup.user->wait_for_dialogs(4));
  left.cancel();
  see_end(left);
  setup.service->confirmation_timeout = {};
  see_end(ask("too-late"));
  setup.service->confirmation_timeout = std::chrono::minutes(1);
  setup.user->close_window();
  see_end(ask("unseen"));

  // Each of them 5000 times more, in turns.
  file.run(R"(
    CREATE TEMP TABLE n AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000) SELECT i FROM n;
    INSERT INTO signing_requests SELECT id || i, client_request_id, origin, token_id, digest_sha256, description, state,
      created_at, resolved_at, result_json, error_code FROM n CROSS JOIN signing_requests;
    INSERT INTO audit_log (event, subject, details_json, created_at) SELECT 'e', id, '{}', '2026' FROM signing_requests;)");
  runtime.spawn(keep_up_store(setup.service->store));
  EXPECT_TRUE(wait_until([&] { return file.run("SELECT count(*) FROM signing_requests").at(0) == "25003"; }));
  EXPECT_THAT(
      file.run("SELECT origin, count(*), min(rowid) FROM signing_requests GROUP BY 1 ORDER BY 3"),
      ElementsAre("https://signed|5001|1", "https://wrong-pin|5001|2", "https://refused|5001|3",
                  "https://unseen|3334|10008", "https://left|3333|10012", "https://too-late|3333|10013"));
  EXPECT_THAT(file.run("SELECT count(*), sum(subject IN (SELECT id FROM signing_requests)) FROM audit_log"
                       " WHERE event = 'e'"),
              ElementsAre("25003|25003"));
}

}  // namespace
}  // namespace vezuz_izev
