#pragma once

#include <initializer_list>
#include <string_view>
#include <unordered_map>
#include <variant>

#include "signing/store.hpp"

struct sqlite3;
struct sqlite3_stmt;

// The little of SQLite that the store needs.
namespace vezuz_izev {

using SqlValue = std::variant<std::monostate, std::int64_t, std::string_view>;

inline SqlValue sql_value(const std::optional<std::string>& text) {
  return text ? SqlValue(std::string_view(*text)) : SqlValue();
}

// One connection with the statements it has prepared; not for several threads at once.
//
// A failure sticks: until it is taken, every further call does nothing. So an operation is written as a plain
// list of steps, and its end tells whether all of them worked.
class Database {
 public:
  // The row that a query stands at. Reading a value of another kind than asked for is a failure.
  class Row {
   public:
    std::string text(int column);
    std::optional<std::string> optional_text(int column);
    std::int64_t number(int column);

   private:
    friend class Database;
    Row(Database& database, sqlite3_stmt* statement) : database_(database), statement_(statement) {}
    Database& database_;
    sqlite3_stmt* statement_;
  };

  static Result<std::unique_ptr<Database>> open(const std::string& path);
  ~Database();
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  void execute(const char* statements);  // a fixed script without values

  // One statement without rows; gives the number of rows that it changed.
  int run(const char* statement, std::initializer_list<SqlValue> values = {});

  template <class Each>
  void select(const char* statement, std::initializer_list<SqlValue> values, Each each) {
    sqlite3_stmt* prepared = start(statement, values);
    while (prepared != nullptr && !failure_ && step(prepared)) {
      Row row(*this, prepared);
      each(row);
    }
    finish(prepared);
  }

  void rollback();  // does nothing outside a transaction

  void fail(ServiceError failure);
  bool failed() const { return failure_.has_value(); }
  std::optional<ServiceError> take_failure() { return std::exchange(failure_, std::nullopt); }

 private:
  explicit Database(sqlite3* connection) : connection_(connection) {}
  sqlite3_stmt* start(const char* statement, std::initializer_list<SqlValue> values);
  bool step(sqlite3_stmt* prepared);
  void finish(sqlite3_stmt* prepared);
  void fail_with_message();

  sqlite3* connection_;
  std::unordered_map<std::string, sqlite3_stmt*> prepared_;
  std::optional<ServiceError> failure_;
};

}  // namespace vezuz_izev
