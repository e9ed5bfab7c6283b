#include "startup/local_trust.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <openssl/pem.h>
#include <sys/file.h>

#include <cstdlib>
#include <fstream>
#include <set>

#include "async/process.hpp"
#include "foundation/descriptor.hpp"
#include "foundation/files.hpp"
#include "foundation/text.hpp"
#include "foundation/user_directories.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;

constexpr const char* NICKNAME = "Radazez USB Token Signer EPayment247 Local Root CA";
constexpr const char* SYSTEM_CA_FILE_NAME = "vezuz-izev-epayment247-local-root-ca.crt";

std::unexpected<ServiceError> missing_file(const fs::path& path) {
  return failure("missing_file", fmt::format("thiếu file TLS bắt buộc: {}", path.native()));
}

std::unexpected<ServiceError> trust_failed(const std::string& detail) {
  return failure("trust_failed", fmt::format("không thể trust root CA EPayment247: {}", detail));
}

Result<fs::path> find_tls_bundle_directory() {
  std::set<fs::path> candidates;
  std::error_code error;
  if (const auto executable = fs::read_symlink("/proc/self/exe", error); !error) {
    const auto directory = executable.parent_path();
    candidates.insert(directory / TLS_BUNDLE_DIRECTORY);
    candidates.insert(directory.parent_path() / "Resources" / TLS_BUNDLE_DIRECTORY);
  }
  if (const auto data = user_data_directory()) candidates.insert(*data / "vezuz_izev" / TLS_BUNDLE_DIRECTORY);

  for (const fs::path& candidate : candidates)
    if (is_file(candidate / ROOT_CERTIFICATE_FILE)) return candidate;

  // Only when nothing is installed: else a downloaded folder could bring a certificate authority of its own,
  // and the agent, started inside it, would have the browsers trust that one.
  const auto here = fs::current_path(error) / TLS_BUNDLE_DIRECTORY;
  if (!error && is_file(here / ROOT_CERTIFICATE_FILE)) return here;
  return failure("not_found",
                 fmt::format("không tìm thấy bundle TLS EPayment247 tại {}", TLS_BUNDLE_DIRECTORY));
}

Result<CommandOutcome> run_certutil(std::vector<std::string> arguments) {
  auto outcome = run_command({.arguments = std::move(arguments), .time_limit = std::chrono::seconds(15)});
  if (!outcome)
    return failure("command_failed",
                   fmt::format("không thể chạy lệnh `certutil`: {}", outcome.error().message));
  // It may ask for a password for ever, though nobody is there to answer.
  if (outcome->timed_out) return trust_failed("certutil failed: no answer");
  return outcome;
}

// As certutil prints it: "65:C1:50:...". Empty when the file holds no certificate.
std::string fingerprint_text(const fs::path& certificate_file) {
  const auto pem = read_file(certificate_file);
  if (!pem) return {};
  const std::unique_ptr<BIO, decltype(&BIO_free)> memory(
      BIO_new_mem_buf(pem->data(), static_cast<int>(pem->size())), BIO_free);
  const std::unique_ptr<X509, decltype(&X509_free)> certificate(
      PEM_read_bio_X509(memory.get(), nullptr, nullptr, nullptr), X509_free);
  std::uint8_t digest[32];
  if (!certificate || X509_digest(certificate.get(), EVP_sha256(), digest, nullptr) != 1) return {};
  return fmt::format("{:02X}", fmt::join(digest, ":"));
}

// The certificates that the user's browsers trust beside their own.
class NssDatabase {
 public:
  explicit NssDatabase(fs::path directory) : directory_(std::move(directory)) {}

  // A renewed root has the old one's name, so the name alone proves nothing.
  Result<bool> trusts(const fs::path& root) const {
    const auto outcome = run_certutil(command("-L", {"-n", NICKNAME}));
    if (!outcome) return pass_on(outcome);
    const auto fingerprint = fingerprint_text(root);
    return outcome->succeeded() && outcome->output.contains("Valid CA") &&
           outcome->output.contains("Trusted CA") && !fingerprint.empty() &&
           outcome->output.contains(fingerprint);
  }

  // Makes the database where there is none.
  Result<> trust(const fs::path& root) const {
    const auto removed = run_certutil(command("-D", {"-n", NICKNAME}));  // fails when there was none
    if (!removed) return pass_on(removed);
    const auto added = run_certutil(trust_command(root));
    if (!added) return pass_on(added);
    if (added->succeeded()) return {};
    const auto complaint = trim(added->error_output);
    return trust_failed(
        fmt::format("certutil failed: {}", complaint.empty() ? trim(added->output) : complaint));
  }

  std::vector<std::string> trust_command(const fs::path& root) const {
    return command("-A", {"-n", NICKNAME, "-t", "C,,", "-i", root.native()});
  }

  const fs::path& directory() const { return directory_; }

 private:
  std::vector<std::string> command(std::string action, std::vector<std::string> more) const {
    std::vector<std::string> arguments{"certutil", std::move(action), "-d", "sql:" + directory_.native()};
    arguments.insert(arguments.end(), more.begin(), more.end());
    return arguments;
  }

  fs::path directory_;
};

fs::path browser_database_directory() {
  const char* home = std::getenv("HOME");
  return fs::path(home ? home : ".") / ".pki/nssdb";
}

// Tells whether the whole system trusts the certificate now. An ordinary user may not see to that.
bool install_for_the_system(const fs::path& root, const fs::path& system_store) {
  const auto certificate = read_file(root);
  std::error_code error;
  fs::create_directories(system_store, error);
  if (!certificate || error) return false;

  const auto target = system_store / SYSTEM_CA_FILE_NAME;
  if (read_file(target) != *certificate) {
    std::ofstream file(target, std::ios::binary | std::ios::trunc);
    if (!(file << *certificate << std::flush)) return false;
  }
  const auto refreshed =
      run_command({.arguments = {"update-ca-certificates"}, .time_limit = std::chrono::minutes(1)});
  return refreshed && refreshed->succeeded();
}

std::string for_the_shell(const std::vector<std::string>& words) {
  std::string line;
  for (const std::string& word : words) {
    line += line.empty() ? "'" : " '";
    for (const char letter : word) line += letter == '\'' ? R"('\'')" : std::string(1, letter);
    line += '\'';
  }
  return line;
}

}  // namespace

Result<LocalhostTlsPair> load_localhost_tls_pair() {
  const auto directory = find_tls_bundle_directory();
  if (!directory) return pass_on(directory);

  LocalhostTlsPair pair{*directory / LOCALHOST_CERTIFICATE_FILE, *directory / LOCALHOST_KEY_FILE};
  for (const fs::path& file : {pair.certificate, pair.private_key})
    if (!is_file(file)) return missing_file(file);
  return pair;
}

Result<> install_local_root_ca(const fs::path& system_store) {
  const auto directory = find_tls_bundle_directory();
  if (!directory) return pass_on(directory);
  const auto root = *directory / ROOT_CERTIFICATE_FILE;

  const NssDatabase database(browser_database_directory());
  std::error_code error;
  fs::create_directories(database.directory(), error);
  if (error)
    return failure("file_access", fmt::format("không thể đọc/ghi file trust {}: {}",
                                              database.directory().native(), error.message()));

  // Two agents that start at the same moment would spoil each other's new database. They take turns at the
  // one file that no other user can open, and so none can hold for ever.
  const Descriptor turn(::open((*directory / LOCALHOST_KEY_FILE).c_str(), O_RDWR | O_CLOEXEC));
  ::flock(turn.get(), LOCK_EX);

  const auto already_trusted = database.trusts(root);
  if (!already_trusted) return pass_on(already_trusted);
  if (!*already_trusted)
    if (auto added = database.trust(root); !added) return added;
  install_for_the_system(root, system_store);  // an extra: the browsers' own list is what counts
  if (*already_trusted) return {};

  const auto trusted_now = database.trusts(root);
  if (!trusted_now) return pass_on(trusted_now);
  if (*trusted_now) return {};
  return trust_failed(
      fmt::format("NSS DB tại {} chưa trust được root CA {}", database.directory().native(), NICKNAME));
}

std::string local_trust_advice(const ServiceError& error) {
  if (error.code == "command_failed") return "Hãy cài gói libnss3-tools, rồi mở lại ứng dụng.";
  if (error.code == "file_access") return "Hãy kiểm tra quyền ghi của thư mục đó, rồi mở lại ứng dụng.";

  const fs::path root = find_tls_bundle_directory().value_or("") / ROOT_CERTIFICATE_FILE;
  if (error.code == "trust_failed" && !fingerprint_text(root).empty())
    return "Hãy chạy lệnh sau, nhập mật khẩu của kho chứng thư nếu được hỏi, rồi mở lại ứng dụng:\n" +
           for_the_shell(NssDatabase(browser_database_directory()).trust_command(root));

  std::error_code ignored;
  return "Hãy chạy lệnh sau để tạo lại các file TLS, rồi mở lại ứng dụng:\n" +
         for_the_shell({fs::read_symlink("/proc/self/exe", ignored).parent_path() / "make-local-tls"});
}

}  // namespace vezuz_izev
