#include <benchmark/benchmark.h>
#include <sqlite3.h>
#include <stdlib.h>

#include <algorithm>

#include "foundation/encoding.hpp"
#include "signing/signing.hpp"
#include "tests/support/scripted_user.hpp"
#include "tests/support/software_backend.hpp"

// What the service adds to a signature beside the token's own time and the person's, with a long history.
namespace vezuz_izev {
namespace {

constexpr char ORIGIN[] = "https://portal.example";
constexpr int HISTORY = 100'000;

// Signs in no time.
class InstantToken final : public testing::SoftwareBackend {
 public:
  InstantToken() : SoftwareBackend("") {}

  Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() override {
    co_return std::vector{
        TokenCertificateEntry{.token_id = "viri:1", .certificate_fingerprint = "AB", .status = "ready"}};
  }
  Task<Result<TokenSignature>> sign_sha256_digest(std::string, Sha256, SecretText) override {
    co_return TokenSignature{.signature = Bytes(256), .signer_fingerprint = "AB"};
  }
};

class StateDirectory {
 public:
  StateDirectory() {
    std::string pattern = std::filesystem::temp_directory_path() / "signer-benchmark-XXXXXX";
    path_ = mkdtemp(pattern.data());
  }
  ~StateDirectory() { std::filesystem::remove_all(path_); }
  std::filesystem::path database() const { return path_ / "client.sqlite"; }

 private:
  std::filesystem::path path_;
};

void write_history(const std::filesystem::path& database) {
  sqlite3* connection = nullptr;
  sqlite3_open(database.c_str(), &connection);
  const std::string rows = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " +
                           std::to_string(HISTORY) +
                           ") INSERT INTO signing_requests SELECT 'id' || i, 'client' || i, 'https://portal' "
                           "|| (i % 50) || '.example',"
                           " 'viri:1', hex(randomblob(32)), NULL, 'succeeded', "
                           "strftime('%Y-%m-%dT%H:%M:%fZ', 1.6e9 + i, 'unixepoch'),"
                           " '2026-01-01T00:00:00.000Z', hex(randomblob(400)), NULL FROM n";
  if (sqlite3_exec(connection, rows.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) std::abort();
  sqlite3_close(connection);
}

void sign_with_long_history(benchmark::State& state) {
  const StateDirectory directory;
  auto service = std::make_shared<SigningService>();
  service->store = SignerStore::open(directory.database()).value();
  write_history(directory.database());
  service->backend = std::make_shared<InstantToken>();
  service->ui = std::make_shared<testing::ScriptedUser>("1234");

  Runtime runtime;
  std::vector<double> milliseconds;
  for (auto _ : state) {
    const auto started = std::chrono::steady_clock::now();
    const Caller caller{.service = service, .origin = ORIGIN, .client_request_id = new_uuid()};
    if (!runtime.run(sign_digest(caller, base64(Sha256{})))) state.SkipWithError("not signed");
    milliseconds.push_back(
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - started).count());
  }
  std::ranges::sort(milliseconds);
  state.counters["median_ms"] = milliseconds[milliseconds.size() / 2];
  state.counters["slowest_of_100_ms"] = milliseconds[milliseconds.size() * 99 / 100];
}
BENCHMARK(sign_with_long_history)->Unit(benchmark::kMillisecond)->Iterations(1000)->UseRealTime();

}  // namespace
}  // namespace vezuz_izev
