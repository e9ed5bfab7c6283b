#include "signing/store_upkeep.hpp"

#include <thread>

#include "signing/sqlite.hpp"

// All searches go through the whole store, which may take many seconds. So they have a connection of their
// own, and requests wait for none of them. What fails here is done the next time. A store in memory is left
// alone: a second connection finds nothing there.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

constexpr std::int64_t KEPT_UNANSWERED_REQUESTS = 10'000;
constexpr std::int64_t WORTH_A_LOOK = 1000;  // new requests, of any outcome: an ordinary year has as many

// Requests wait meanwhile. A disk that must look for every row is a thousand times slower than memory, so
// this is a time and not an amount.
constexpr auto DELETING_AT_A_TIME = 20ms;

// The ways in which a request ends that the person has not answered. Any page can have any number of them.
#define IS_UNANSWERED \
  "state = 'failed' AND error_code IN ('request_cancelled', 'signing_timeout', 'confirmation_unavailable')"

std::unique_ptr<Database> connect(const SignerStore& store) {
  auto database = Database::open(store.file());
  if (!database) return nullptr;
  (*database)->execute("PRAGMA busy_timeout = 5000; PRAGMA synchronous = NORMAL");
  return std::move(*database);
}

std::int64_t number(Database& database, const char* query) {
  std::int64_t value = 0;
  database.select(query, {}, [&](auto& row) { value = row.number(0); });
  return value;
}

// The newest come first: a page may be waiting to try again.
void fail_requests_of_earlier_runs(SignerStore& store) {
  const auto database = connect(store);
  if (!database) return;
  database->select(
      "SELECT id, state = 'signing' FROM signing_requests WHERE rowid <= ?1 AND origin NOT GLOB 'PKCS#11 · *'"
      " AND state IN ('pending_website_pairing', 'pending_token_permission', 'pending_confirmation', "
      "'signing')"
      " ORDER BY rowid DESC",
      {store.last_earlier_row()}, [&](auto& row) {
        const bool may_be_signed = row.number(1) != 0;
        std::ignore = store.fail_unfinished_request(
            row.text(0), may_be_signed ? "completion_unconfirmed" : "request_cancelled", "earlier_run");
      });
}

// Rests as long as it works, so that requests find the store free.
void remove(Database& database, const char* find, const char* remove_row, std::int64_t last_request) {
  std::vector<std::int64_t> rows;
  database.select(find, {last_request}, [&](auto& row) { rows.push_back(row.number(0)); });
  for (std::size_t done = 0; done < rows.size() && !database.failed();) {
    end_if_unwanted();
    const auto begun = std::chrono::steady_clock::now();
    database.run("BEGIN IMMEDIATE");
    do database.run(remove_row, {rows[done]});
    while (++done < rows.size() && std::chrono::steady_clock::now() < begun + DELETING_AT_A_TIME);
    database.run("COMMIT");
    std::this_thread::sleep_for(std::chrono::steady_clock::now() - begun);
  }
}

// The requests go last: whatever interrupts this, the next time finds the rest of the log by them.
void forget_old_unanswered_requests(Database& database) {
  std::int64_t last_forgotten = 0;
  database.select("SELECT rowid FROM signing_requests WHERE " IS_UNANSWERED
                  " ORDER BY rowid DESC LIMIT 1 OFFSET ?1",
                  {KEPT_UNANSWERED_REQUESTS}, [&](auto& row) { last_forgotten = row.number(0); });
  if (last_forgotten == 0) return;
  remove(database,
         "SELECT sequence FROM audit_log WHERE subject IN"
         " (SELECT id FROM signing_requests WHERE rowid <= ?1 AND " IS_UNANSWERED ")",
         "DELETE FROM audit_log WHERE sequence = ?1", last_forgotten);
  remove(database, "SELECT rowid FROM signing_requests WHERE rowid <= ?1 AND " IS_UNANSWERED,
         "DELETE FROM signing_requests WHERE rowid = ?1", last_forgotten);
}

// Gives the newest request that it has seen. The file itself stays as large as it was, and has room for more.
std::int64_t keep_small(const SignerStore& store, std::int64_t last_seen) {
  constexpr const char* NEWEST = "SELECT coalesce(max(rowid), 0) FROM signing_requests";
  const auto database = connect(store);
  if (!database || number(*database, NEWEST) - last_seen < WORTH_A_LOOK) return last_seen;
  forget_old_unanswered_requests(*database);
  return number(*database, NEWEST);  // none after a failure: then all is done again
}

}  // namespace

Task<> keep_up_store(std::shared_ptr<SignerStore> store) {
  co_await run_blocking([store] { fail_requests_of_earlier_runs(*store); }, Line::none);
  for (std::int64_t last_seen = 0;; co_await sleep_for(1min))
    last_seen =
        co_await run_blocking([store, last_seen] { return keep_small(*store, last_seen); }, Line::none);
}

}  // namespace vezuz_izev
