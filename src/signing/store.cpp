#include "signing/store.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "foundation/files.hpp"
#include "foundation/json.hpp"
#include "signing/sqlite.hpp"

namespace vezuz_izev {
namespace {

constexpr std::string_view STATE_ERROR = "local signer state error: ";

constexpr std::int64_t SCHEMA_VERSION = 2;
constexpr auto PKCS11_COMPLETION_LIMIT = std::chrono::seconds(600);

struct StateName {
  SigningRequestState state;
  std::string_view name;
  bool terminal;
};

constexpr StateName STATE_NAMES[] = {
    {SigningRequestState::pending_website_pairing, "pending_website_pairing", false},
    {SigningRequestState::pending_token_permission, "pending_token_permission", false},
    {SigningRequestState::pending_confirmation, "pending_confirmation", false},
    {SigningRequestState::signing, "signing", false},
    {SigningRequestState::succeeded, "succeeded", true},
    {SigningRequestState::rejected, "rejected", true},
    {SigningRequestState::failed, "failed", true},
};

constexpr char PERMISSION_TABLES[] = R"(
CREATE TABLE website_permissions (
  origin TEXT PRIMARY KEY NOT NULL,
  enabled INTEGER NOT NULL CHECK (enabled IN (0, 1)),
  paired_at TEXT NOT NULL
);
CREATE TABLE token_website_permissions (
  token_id TEXT NOT NULL,
  origin TEXT NOT NULL REFERENCES website_permissions(origin) ON DELETE CASCADE,
  enabled INTEGER NOT NULL CHECK (enabled IN (0, 1)),
  created_at TEXT NOT NULL,
  PRIMARY KEY (token_id, origin)
);
CREATE TABLE audit_log (
  sequence INTEGER PRIMARY KEY AUTOINCREMENT,
  event TEXT NOT NULL,
  subject TEXT NOT NULL,
  details_json TEXT NOT NULL,
  created_at TEXT NOT NULL
);
)";

constexpr char REQUEST_TABLE[] = R"(
CREATE TABLE signing_requests_v2 (
  id TEXT PRIMARY KEY NOT NULL,
  client_request_id TEXT NOT NULL,
  origin TEXT NOT NULL,
  token_id TEXT NOT NULL,
  digest_sha256 TEXT NOT NULL,
  description TEXT,
  state TEXT NOT NULL,
  created_at TEXT NOT NULL,
  resolved_at TEXT,
  result_json TEXT,
  error_code TEXT
);
)";

#define REQUEST_COLUMNS                                                                                   \
  "id, client_request_id, origin, token_id, digest_sha256, description, state, created_at, resolved_at, " \
  "result_json, error_code"

constexpr char TAKE_OVER_REQUESTS[] =
    "INSERT INTO signing_requests_v2 (" REQUEST_COLUMNS ") SELECT " REQUEST_COLUMNS
    " FROM signing_requests ORDER BY rowid; DROP TABLE signing_requests;";

constexpr char FINISH_REQUEST_TABLE[] = R"(
ALTER TABLE signing_requests_v2 RENAME TO signing_requests;
CREATE INDEX signing_requests_created_at ON signing_requests (created_at DESC);
CREATE INDEX signing_requests_client_request_latest
  ON signing_requests (origin, client_request_id, created_at DESC);
PRAGMA user_version = 2;
)";

bool is_terminal(SigningRequestState state) {
  return std::ranges::find(STATE_NAMES, state, &StateName::state)->terminal;
}

SigningRequestState read_state(Database& database, Database::Row& row, int column) {
  const std::string text = row.text(column);
  const auto found = std::ranges::find(STATE_NAMES, text, &StateName::name);
  if (found != std::end(STATE_NAMES)) return found->state;
  database.fail(
      {"unknown_state", fmt::format("database contains an unknown signing request state: {}", text)});
  return SigningRequestState::failed;
}

SigningRequestRecord read_request(Database& database, Database::Row& row) {
  return {.id = row.text(0),
          .client_request_id = row.text(1),
          .origin = row.text(2),
          .token_id = row.text(3),
          .digest_sha256 = row.text(4),
          .description = row.optional_text(5),
          .state = read_state(database, row, 6),
          .created_at = row.text(7),
          .resolved_at = row.optional_text(8),
          .result_json = row.optional_text(9),
          .error_code = row.optional_text(10)};
}

ServiceError directory_error(const std::error_code& reason) {
  return {"state_directory", fmt::format("could not prepare the state directory: {}", reason.message())};
}

std::int64_t schema_version(Database& database) {
  std::int64_t version = 0;
  database.select("PRAGMA user_version", {}, [&](Database::Row& row) { version = row.number(0); });
  if (version < 0 || version > SCHEMA_VERSION)
    database.fail(
        {"schema_too_new", fmt::format("database schema version {} is newer than supported version {}",
                                       version, SCHEMA_VERSION)});
  return version;
}

void migrate(Database& database) {
  if (schema_version(database) == SCHEMA_VERSION) return;
  database.run("BEGIN IMMEDIATE");
  const std::int64_t version = schema_version(database);  // another process may have been quicker
  if (version == 0) database.execute(PERMISSION_TABLES);
  if (version < SCHEMA_VERSION) database.execute(REQUEST_TABLE);
  if (version == 1) database.execute(TAKE_OVER_REQUESTS);
  if (version < SCHEMA_VERSION) database.execute(FINISH_REQUEST_TABLE);
  database.run("COMMIT");
  if (database.failed()) database.rollback();
}

Result<> make_directory_for(const std::filesystem::path& path) {
  std::error_code reason;
  if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path(), reason);
  if (reason) return std::unexpected(directory_error(reason));
  return {};
}

Result<> make_private(const std::filesystem::path& path) {
  using std::filesystem::perms;
  for (const char* suffix : {"", "-wal", "-shm"}) {
    std::error_code reason;
    std::filesystem::permissions(path.string() + suffix, perms::owner_read | perms::owner_write, reason);
    if (reason && (*suffix == '\0' || reason != std::errc::no_such_file_or_directory))
      return std::unexpected(directory_error(reason));
  }
  return {};
}

}  // namespace

std::string_view signing_request_state_text(SigningRequestState state) {
  return std::ranges::find(STATE_NAMES, state, &StateName::state)->name;
}

std::string store_error_text(const ServiceError& error) {
  return error.message.substr(error.message.starts_with(STATE_ERROR) ? STATE_ERROR.size() : 0);
}

std::string damaged_state_advice(const std::string& file) {
  return "File " + file +
         " đã bị hỏng. Hãy đổi tên file đó sau khi thoát ứng dụng, rồi mở lại ứng dụng. "
         "Khi đó lịch sử ký bắt đầu lại từ đầu và các website phải được ghép nối lại.";
}

struct SignerStore::State {
  std::string file;
  std::int64_t last_earlier_row = 0;
  std::mutex mutex;
  std::unique_ptr<Database> database;
  WallClock clock;
  std::string reconciled_until;                  // the module's requests; empty before the first time
  std::map<std::string, std::string> left_open;  // with their error codes: their end could not be written
  bool poisoned = false;                         // an exception left an operation half-way
  bool damaged = false;
};

// One hold of the store's lock. What changes the database does so in one transaction, which `finish` commits.
//
// Only the outcome of a request waits for the disk: whoever is told that something was signed finds it in the
// history even after a power cut. What was written before it reaches the disk with it.
class SignerStore::Operation {
 public:
  enum Access { reads, changes, outcome };

  Operation(State& state, Access access)
      : state_(state), lock_(state.mutex), access_(access), exceptions_(std::uncaught_exceptions()) {
    if (state_.poisoned) database().fail({"poisoned", "signer store mutex is poisoned"});
    if (access_ == outcome) database().execute("PRAGMA synchronous = FULL");
    if (access_ != reads) database().run("BEGIN IMMEDIATE");
  }
  Operation(const Operation&) = delete;
  Operation& operator=(const Operation&) = delete;

  ~Operation() {
    if (std::uncaught_exceptions() > exceptions_) state_.poisoned = true;
    if (!finished_) end();
  }

  Database& database() { return *state_.database; }
  std::string now() const { return rfc3339(state_.clock(), 3); }

  void audit(std::string_view event, std::string_view subject, JsonObject details) {
    database().run("INSERT INTO audit_log (event, subject, details_json, created_at) VALUES (?1, ?2, ?3, ?4)",
                   {event, subject, write_json(std::move(details)), now()});
  }

  // False when the request does not stand at `only_from`.
  bool change_state(const std::string& id, const std::optional<std::string>& only_from,
                    SigningRequestState state, const std::optional<std::string>& result_json,
                    const std::optional<std::string>& error_code) {
    const auto resolved_at = is_terminal(state) ? std::optional(now()) : std::nullopt;
    const int changed = database().run(
        "UPDATE signing_requests SET state = ?2, resolved_at = ?3, result_json = COALESCE(?4, result_json),"
        " error_code = COALESCE(?5, CASE ?2 WHEN 'succeeded' THEN NULL ELSE error_code END)"
        " WHERE id = ?1 AND state = COALESCE(?6, state)",
        {id, signing_request_state_text(state), sql_value(resolved_at), sql_value(result_json),
         sql_value(error_code), sql_value(only_from)});
    if (only_from && changed == 0) return false;
    audit("signing_request.state_changed", id,
          {{"errorCode", error_code}, {"state", signing_request_state_text(state)}});
    return true;
  }

  // `source` is who closes it, for the audit log.
  bool fail_unfinished(const std::string& id, std::string_view error_code, std::string_view source) {
    const int changed = database().run(
        "UPDATE signing_requests SET state = 'failed', resolved_at = ?2, error_code = ?3 WHERE id = ?1 AND"
        " state IN ('pending_website_pairing', 'pending_token_permission', 'pending_confirmation', "
        "'signing')",
        {id, now(), error_code});
    if (changed > 0)
      audit("signing_request.state_changed", id,
            {{"errorCode", error_code}, {"source", source}, {"state", "failed"}});
    return changed > 0;
  }

  void pair_website(const std::string& origin) {
    database().run(
        "INSERT INTO website_permissions (origin, enabled, paired_at) VALUES (?1, 1, ?2)"
        " ON CONFLICT(origin) DO UPDATE SET enabled = 1, paired_at = excluded.paired_at",
        {origin, now()});
    audit("website.paired", origin, {});
  }

  Result<> finish() {
    if (access_ != reads) database().run("COMMIT");
    finished_ = true;
    if (const auto cause = end()) return failure("internal_error", std::string(STATE_ERROR) + cause->message);
    return {};
  }

  template <class Value>
  Result<Value> finish(Value value) {
    auto finished = finish();
    if (!finished) return pass_on(finished);
    return value;
  }

 private:
  std::optional<ServiceError> end() {
    if (access_ != reads) database().rollback();
    auto failure = database().take_failure();
    state_.damaged |= failure && failure->code == "damaged";
    if (access_ == outcome) database().execute("PRAGMA synchronous = NORMAL");
    return failure;
  }

  State& state_;
  std::lock_guard<std::mutex> lock_;
  Access access_;
  int exceptions_;
  bool finished_ = false;
};

SignerStore::SignerStore(std::unique_ptr<State> state) : state_(std::move(state)) {}
SignerStore::~SignerStore() = default;

const std::string& SignerStore::file() const {
  return state_->file;
}

std::int64_t SignerStore::last_earlier_row() const {
  return state_->last_earlier_row;
}

bool SignerStore::is_damaged() const {
  std::lock_guard lock(state_->mutex);
  return state_->damaged;
}

Result<std::shared_ptr<SignerStore>> SignerStore::open(const std::filesystem::path& path, WallClock clock) {
  const bool in_memory = path == ":memory:";
  if (!in_memory) {
    if (auto made = make_directory_for(path); !made) return pass_on(made);
    // SQLite gives the files that it puts beside a database the database's own mode, so that must be right
    // before they exist. Where the file cannot be made, opening it says why.
    std::ignore = create_private_file(path, "");
  }

  auto state = std::make_unique<State>();
  // SQLite would read "file:x" as an address, and open "x".
  state->file = path.native().starts_with("file:") ? "./" + path.native() : path.native();
  auto opened = Database::open(state->file);
  if (!opened) return pass_on(opened);
  Database& database = **opened;
  database.execute(
      "PRAGMA busy_timeout = 5000; PRAGMA foreign_keys = ON; PRAGMA trusted_schema = OFF;"
      "PRAGMA synchronous = NORMAL; PRAGMA journal_size_limit = 4194304");

  // A database of a newer program is refused before anything in it changes.
  schema_version(database);
  if (auto failure = database.take_failure()) return std::unexpected(std::move(*failure));

  if (!in_memory) {
    database.execute("PRAGMA journal_mode = WAL");
    if (auto failure = database.take_failure()) return std::unexpected(std::move(*failure));
    if (auto made = make_private(path); !made) return pass_on(made);
  }

  migrate(database);
  database.select("SELECT coalesce(max(rowid), 0) FROM signing_requests", {},
                  [&](auto& row) { state->last_earlier_row = row.number(0); });
  if (auto failure = database.take_failure()) return std::unexpected(std::move(*failure));

  state->database = std::move(*opened);
  state->clock = std::move(clock);
  std::shared_ptr<SignerStore> store(new SignerStore(std::move(state)));
  if (auto reconciled = store->reconcile_pkcs11_requests(); !reconciled)
    return failure(store->is_damaged() ? "damaged" : "sqlite", store_error_text(reconciled.error()));
  return store;
}

Result<std::optional<SigningRequestRecord>> SignerStore::find_request(const std::string& id) {
  Operation operation(*state_, Operation::reads);
  std::optional<SigningRequestRecord> found;
  operation.database().select("SELECT " REQUEST_COLUMNS " FROM signing_requests WHERE id = ?1", {id},
                              [&](auto& row) { found = read_request(operation.database(), row); });
  return operation.finish(std::move(found));
}

Result<std::optional<SigningRequestRecord>> SignerStore::find_request_by_client_id(
    const std::string& origin, const std::string& client_request_id) {
  Operation operation(*state_, Operation::reads);
  std::optional<SigningRequestRecord> found;
  operation.database().select("SELECT " REQUEST_COLUMNS
                              " FROM signing_requests WHERE origin = ?1 AND client_request_id = ?2"
                              " ORDER BY created_at DESC, rowid DESC LIMIT 1",
                              {origin, client_request_id},
                              [&](auto& row) { found = read_request(operation.database(), row); });
  return operation.finish(std::move(found));
}

Result<bool> SignerStore::newest_payload_was_signed(const std::string& origin,
                                                    const std::string& client_request_id) {
  Operation operation(*state_, Operation::reads);
  bool found = false;
  operation.database().select(
      "SELECT 1 FROM signing_requests WHERE origin = ?1 AND client_request_id = ?2 AND state = 'succeeded'"
      " AND digest_sha256 = (SELECT digest_sha256 FROM signing_requests WHERE origin = ?1"
      " AND client_request_id = ?2 ORDER BY created_at DESC, rowid DESC LIMIT 1) LIMIT 1",
      {origin, client_request_id}, [&](auto&) { found = true; });
  return operation.finish(found);
}

Result<bool> SignerStore::website_is_paired(const std::string& origin) {
  Operation operation(*state_, Operation::reads);
  bool paired = false;
  operation.database().select("SELECT enabled FROM website_permissions WHERE origin = ?1", {origin},
                              [&](auto& row) { paired = row.number(0) != 0; });
  return operation.finish(paired);
}

Result<bool> SignerStore::token_is_allowed_for_website(const std::string& origin,
                                                       const std::string& token_id) {
  Operation operation(*state_, Operation::reads);
  bool allowed = false;
  operation.database().select(
      "SELECT enabled FROM token_website_permissions WHERE origin = ?1 AND token_id = ?2", {origin, token_id},
      [&](auto& row) { allowed = row.number(0) != 0; });
  return operation.finish(allowed);
}

Result<SigningRequestRecord> SignerStore::insert_signing_request(const NewSigningRequest& request) {
  Operation operation(*state_, Operation::changes);
  SigningRequestRecord record{.id = request.id,
                              .client_request_id = request.client_request_id,
                              .origin = request.origin,
                              .token_id = request.token_id,
                              .digest_sha256 = request.digest_sha256,
                              .description = request.description,
                              .state = request.state,
                              .created_at = operation.now()};
  operation.database().run(
      "INSERT INTO signing_requests (" REQUEST_COLUMNS
      ") VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, NULL, NULL, NULL)",
      {record.id, record.client_request_id, record.origin, record.token_id, record.digest_sha256,
       sql_value(record.description), signing_request_state_text(record.state), record.created_at});
  operation.audit(
      "signing_request.created", record.id,
      {{"digestSha256", record.digest_sha256}, {"origin", record.origin}, {"tokenId", record.token_id}});
  return operation.finish(std::move(record));
}

Result<> SignerStore::update_request_state(const std::string& id, SigningRequestState state,
                                           std::optional<std::string> result_json,
                                           std::optional<std::string> error_code) {
  Operation operation(*state_, is_terminal(state) ? Operation::outcome : Operation::changes);
  operation.change_state(id, std::nullopt, state, result_json, error_code);
  return operation.finish();
}

Result<bool> SignerStore::complete_request(const std::string& id, SigningRequestState state,
                                           std::optional<std::string> result_json,
                                           std::optional<std::string> error_code) {
  Operation operation(*state_, Operation::outcome);
  return operation.finish(operation.change_state(id, "signing", state, result_json, error_code));
}

Result<bool> SignerStore::cancel_pending_request(const std::string& id) {
  Operation operation(*state_, Operation::changes);
  const int changed = operation.database().run(
      "UPDATE signing_requests SET state = 'rejected', resolved_at = ?2, error_code = 'cancelled_by_operator'"
      " WHERE id = ?1 AND state = 'pending_confirmation'",
      {id, operation.now()});
  if (changed > 0)
    operation.audit("signing_request.state_changed", id,
                    {{"errorCode", "cancelled_by_operator"}, {"state", "rejected"}});
  return operation.finish(changed > 0);
}

Result<bool> SignerStore::fail_unfinished_request(const std::string& id, std::string_view error_code,
                                                  std::string_view source) {
  Operation operation(*state_, Operation::changes);
  auto written = operation.finish(operation.fail_unfinished(id, error_code, source));
  if (!written) state_->left_open.emplace(id, error_code);
  return written;
}

Result<> SignerStore::record_website_pairing(const std::string& origin) {
  Operation operation(*state_, Operation::changes);
  operation.pair_website(origin);
  return operation.finish();
}

Result<> SignerStore::grant_token_to_website(const std::string& origin, const std::string& token_id,
                                             bool pair_website, bool allow_token) {
  Operation operation(*state_, Operation::changes);
  if (pair_website) operation.pair_website(origin);
  if (allow_token) {
    operation.database().run(
        "INSERT INTO token_website_permissions (token_id, origin, enabled, created_at) VALUES (?1, ?2, 1, ?3)"
        " ON CONFLICT(token_id, origin) DO UPDATE SET enabled = 1",
        {token_id, origin, operation.now()});
    operation.audit("website.token_allowed", token_id, {{"origin", origin}});
  }
  return operation.finish();
}

Result<std::vector<SigningRequestRecord>> SignerStore::list_recent_requests(int count) {
  Operation operation(*state_, Operation::reads);
  std::vector<SigningRequestRecord> requests;
  operation.database().select(
      "SELECT " REQUEST_COLUMNS " FROM signing_requests ORDER BY created_at DESC, rowid DESC LIMIT ?1",
      {count}, [&](auto& row) { requests.push_back(read_request(operation.database(), row)); });
  return operation.finish(std::move(requests));
}

Result<int> SignerStore::reconcile_pkcs11_requests() {
  Operation operation(*state_, Operation::changes);
  for (const auto& [id, error_code] : state_->left_open)
    operation.fail_unfinished(id, error_code, "request_drop_guard");
  std::string limit = rfc3339(state_->clock() - PKCS11_COMPLETION_LIMIT, 3);
  std::vector<std::string> unfinished;
  // The plus signs keep SQLite to the index by origin. That knows the times too, so the rows of earlier looks
  // are not read again.
  operation.database().select(
      "SELECT id FROM signing_requests WHERE origin GLOB 'PKCS#11 · *' AND +created_at > ?2"
      " AND +created_at <= ?1 AND state IN ('pending_confirmation', 'signing')",
      {limit, state_->reconciled_until}, [&](auto& row) { unfinished.push_back(row.text(0)); });
  for (const std::string& id : unfinished)
    operation.fail_unfinished(id, "completion_unconfirmed", "pkcs11_reconciliation");
  auto written = operation.finish(static_cast<int>(unfinished.size()));
  if (!written) return written;
  state_->reconciled_until = std::move(limit);
  state_->left_open.clear();
  return written;
}

}  // namespace vezuz_izev
