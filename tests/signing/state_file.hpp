#pragma once

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <filesystem>
#include <fstream>

// A state database on disk, and a look into it past the store.
namespace vezuz_izev::testing {

class StateFile {
 public:
  StateFile() {
    // Where there is a file system in memory, no commit waits for a disk.
    const std::filesystem::path memory = "/dev/shm";
    const auto parent = std::filesystem::exists(memory) ? memory : std::filesystem::temp_directory_path();
    std::string pattern = parent / "signer-state-XXXXXX";
    directory_ = mkdtemp(pattern.data());
  }
  StateFile(const StateFile&) = delete;
  StateFile& operator=(const StateFile&) = delete;
  ~StateFile() { std::filesystem::remove_all(directory_); }

  std::filesystem::path path() const { return directory_ / "state" / "client.sqlite"; }

  std::string bytes() const {
    std::ifstream file(path(), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // Every row as its columns joined by "|"; NULL is "-".
  std::vector<std::string> run(const std::string& sql) const {
    std::filesystem::create_directories(path().parent_path());
    sqlite3* connection = nullptr;
    EXPECT_EQ(sqlite3_open(path().c_str(), &connection), SQLITE_OK);
    sqlite3_busy_timeout(connection, 60'000);  // the store may be at work
    std::vector<std::string> rows;
    const auto add_row = [](void* target, int columns, char** values, char**) {
      std::string row;
      for (int i = 0; i < columns; ++i) row += (i > 0 ? "|" : "") + std::string(values[i] ? values[i] : "-");
      static_cast<std::vector<std::string>*>(target)->push_back(row);
      return 0;
    };
    char* fault = nullptr;
    EXPECT_EQ(sqlite3_exec(connection, sql.c_str(), add_row, &rows, &fault), SQLITE_OK) << fault;
    sqlite3_free(fault);
    sqlite3_close(connection);
    return rows;
  }

 private:
  std::filesystem::path directory_;
};

}  // namespace vezuz_izev::testing
