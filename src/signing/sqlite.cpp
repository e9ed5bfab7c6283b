#include "signing/sqlite.hpp"

#include <fmt/format.h>
#include <sqlite3.h>

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

ServiceError sqlite_failure(std::string_view message, const char* code = "sqlite") {
  return {code, fmt::format("SQLite error: {}", message)};
}

// Neither free space nor a permission mends these. The last one says that a table is not there.
bool means_damage(int status) {
  return status == SQLITE_NOTADB || status == SQLITE_CORRUPT || status == SQLITE_ERROR;
}

}  // namespace

Result<std::unique_ptr<Database>> Database::open(const std::string& path) {
  sqlite3* connection = nullptr;
  constexpr int FLAGS = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
  const int status = sqlite3_open_v2(path.c_str(), &connection, FLAGS, nullptr);
  std::unique_ptr<Database> database(new Database(connection));
  if (status != SQLITE_OK)
    return std::unexpected(sqlite_failure(fmt::format("{}: {}", sqlite3_errstr(status), path)));
  return database;
}

Database::~Database() {
  for (const auto& [text, prepared] : prepared_) sqlite3_finalize(prepared);
  sqlite3_close(connection_);
}

void Database::execute(const char* statements) {
  if (!failure_ && sqlite3_exec(connection_, statements, nullptr, nullptr, nullptr) != SQLITE_OK)
    fail_with_message();
}

int Database::run(const char* statement, std::initializer_list<SqlValue> values) {
  sqlite3_stmt* prepared = start(statement, values);
  if (prepared == nullptr) return 0;
  step(prepared);
  finish(prepared);
  return failure_ ? 0 : sqlite3_changes(connection_);
}

void Database::rollback() {
  // Some failures have rolled back already.
  if (sqlite3_get_autocommit(connection_) == 0)
    sqlite3_exec(connection_, "ROLLBACK", nullptr, nullptr, nullptr);
}

void Database::fail(ServiceError failure) {
  if (!failure_) failure_ = std::move(failure);
}

void Database::fail_with_message() {
  const bool is_damaged = means_damage(sqlite3_errcode(connection_));
  fail(sqlite_failure(sqlite3_errmsg(connection_), is_damaged ? "damaged" : "sqlite"));
}

sqlite3_stmt* Database::start(const char* statement, std::initializer_list<SqlValue> values) {
  if (failure_) return nullptr;
  sqlite3_stmt*& prepared = prepared_[statement];
  if (prepared == nullptr && sqlite3_prepare_v3(connection_, statement, -1, SQLITE_PREPARE_PERSISTENT,
                                                &prepared, nullptr) != SQLITE_OK) {
    fail_with_message();
    return nullptr;
  }
  int position = 0;
  for (const SqlValue& value : values) {
    ++position;
    int status = SQLITE_OK;
    if (const auto* number = std::get_if<std::int64_t>(&value))
      status = sqlite3_bind_int64(prepared, position, *number);
    else if (const auto* text = std::get_if<std::string_view>(&value))
      // The values outlive the statement's run. An empty view may have no address, which would bind NULL.
      status = sqlite3_bind_text64(prepared, position, text->empty() ? "" : text->data(), text->size(),
                                   SQLITE_STATIC, SQLITE_UTF8);
    if (status != SQLITE_OK) fail_with_message();
  }
  return prepared;
}

bool Database::step(sqlite3_stmt* prepared) {
  if (failure_) return false;
  const int status = sqlite3_step(prepared);
  if (status != SQLITE_ROW && status != SQLITE_DONE) fail_with_message();
  return status == SQLITE_ROW;
}

void Database::finish(sqlite3_stmt* prepared) {
  if (prepared == nullptr) return;
  sqlite3_reset(prepared);
  sqlite3_clear_bindings(prepared);
}

std::string Database::Row::text(int column) {
  // SQLite would turn a number into text without a word.
  if (sqlite3_column_type(statement_, column) == SQLITE_TEXT) {
    const auto* bytes = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    const std::string_view text(bytes, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column)));
    if (is_utf8(text)) return std::string(text);
  }
  database_.fail(sqlite_failure(
      fmt::format("column {} does not hold UTF-8 text", sqlite3_column_name(statement_, column))));
  return {};
}

std::optional<std::string> Database::Row::optional_text(int column) {
  if (sqlite3_column_type(statement_, column) == SQLITE_NULL) return std::nullopt;
  return text(column);
}

std::int64_t Database::Row::number(int column) {
  if (sqlite3_column_type(statement_, column) != SQLITE_INTEGER)
    database_.fail(sqlite_failure(
        fmt::format("column {} does not hold a whole number", sqlite3_column_name(statement_, column))));
  return sqlite3_column_int64(statement_, column);
}

}  // namespace vezuz_izev
