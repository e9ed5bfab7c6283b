#include "startup/local_trust.hpp"

#include <fcntl.h>
#include <openssl/pem.h>
#include <sys/file.h>

#include <future>

#include "async/process.hpp"
#include "foundation/descriptor.hpp"
#include "foundation/owned.hpp"
#include "tests/support/home.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;

// Uses the real certutil, and the real tool that makes the files; only the system's own store is played.
class LocalTrust : public testing::HomeTest {
 protected:
  LocalTrust() {
    write(home / "bin/update-ca-certificates", "#!/bin/sh\necho >>\"$HOME/refreshed\"\n");
    fs::permissions(home / "bin/update-ca-certificates", fs::perms::owner_all);
    set("PATH", (home / "bin").native() + ":" + getenv("PATH"));
  }

  static CommandOutcome run(std::vector<std::string> arguments) {
    auto outcome = run_command({.arguments = std::move(arguments)});
    EXPECT_TRUE(outcome);
    return outcome ? *outcome : CommandOutcome{};
  }

  static void make_files() {
    const auto tool = fs::read_symlink("/proc/self/exe").parent_path() / "make-local-tls";
    const auto outcome = run({tool});
    EXPECT_EQ(outcome.exit_code, 0) << outcome.error_output;
  }

  std::string trusted_root() {
    return run({"certutil", "-L", "-a", "-d", "sql:" + (home / ".pki/nssdb").native(), "-n",
                "Radazez USB Token Signer EPayment247 Local Root CA"})
        .output;
  }

  static std::string without_returns(std::string text) {
    std::erase(text, '\r');
    return text;
  }

  const fs::path bundle = home / ".local/share/vezuz_izev/certs/epayment247-localhost";
  const fs::path root = bundle / "root-ca.cert.pem";
  const fs::path system_store = home / "ca-certificates";
};

TEST_F(LocalTrust, files_are_made_once_for_the_loopback_names_and_only_their_user) {
  make_files();
  for (const char* check : {"-verify_hostname=localhost", "-verify_ip=127.0.0.1", "-verify_ip=::1"}) {
    const std::string option = check;
    const auto equals = option.find('=');
    const auto verdict =
        run({"openssl", "verify", "-x509_strict", "-purpose", "sslserver", "-CAfile", root,
             option.substr(0, equals), option.substr(equals + 1), bundle / "localhost.cert.pem"});
    EXPECT_EQ(verdict.exit_code, 0) << check << verdict.error_output;
  }
  EXPECT_EQ(fs::status(bundle / "localhost.key.pem").permissions(),
            fs::perms::owner_read | fs::perms::owner_write);

  const auto made = read(root);
  make_files();
  EXPECT_EQ(read(root), made) << "good files were replaced";

  write(bundle / "localhost.key.pem", "damaged");
  make_files();
  EXPECT_NE(read(root), made);
  EXPECT_EQ(std::distance(fs::directory_iterator(bundle.parent_path()), {}), 1) << "old files stayed";
}

// An empty battery, or a first start before the time is set: Firefox would have to be told of a new root.
TEST_F(LocalTrust, files_do_not_depend_on_what_the_clock_says) {
  make_files();
  const fs::path certificate = bundle / "localhost.cert.pem";
  for (const char* seconds : {"1000000000", "4102444800"}) {  // 2001, 2100
    const auto verdict = run({"openssl", "verify", "-attime", seconds, "-CAfile", root, certificate});
    EXPECT_EQ(verdict.exit_code, 0) << seconds << verdict.error_output;
  }

  // Earlier versions' files ended.
  const auto older_files = [&](const char* from, const char* until) {
    const Owned<BIO, BIO_free> pem(BIO_new_file(certificate.c_str(), "r"));
    const Owned<BIO, BIO_free> key_pem(BIO_new_file((bundle / "localhost.key.pem").c_str(), "r"));
    const Owned<X509, X509_free> older(PEM_read_bio_X509(pem.get(), nullptr, nullptr, nullptr));
    const Owned<EVP_PKEY, EVP_PKEY_free> key(
        PEM_read_bio_PrivateKey(key_pem.get(), nullptr, nullptr, nullptr));
    ASN1_TIME_set_string_X509(X509_getm_notBefore(older.get()), from);
    ASN1_TIME_set_string_X509(X509_getm_notAfter(older.get()), until);
    X509_sign(older.get(), key.get(), EVP_sha256());
    for (const fs::path& file : {certificate, root})
      PEM_write_bio_X509(Owned<BIO, BIO_free>(BIO_new_file(file.c_str(), "w")).get(), older.get());
    return read(root);
  };
  const std::string not_yet_valid = older_files("20900101000000Z", "21000101000000Z");
  make_files();
  EXPECT_EQ(read(root), not_yet_valid) << "good files were replaced while the clock was behind";
  const std::string ended = older_files("20100101000000Z", "20200101000000Z");
  make_files();
  EXPECT_NE(read(root), ended);
}

TEST_F(LocalTrust, browsers_learn_the_root_certificate_and_its_successor) {
  make_files();
  ASSERT_TRUE(install_local_root_ca(system_store));
  EXPECT_EQ(without_returns(trusted_root()), read(root));
  EXPECT_EQ(read(system_store / "vezuz-izev-epayment247-local-root-ca.crt"), read(root));

  fs::remove_all(bundle);
  make_files();
  ASSERT_TRUE(install_local_root_ca(system_store));
  EXPECT_EQ(without_returns(trusted_root()), read(root));
  EXPECT_EQ(read(system_store / "vezuz-izev-epayment247-local-root-ca.crt"), read(root));
}

TEST_F(LocalTrust, a_known_root_that_is_not_trusted_becomes_trusted) {
  make_files();
  ASSERT_TRUE(install_local_root_ca(system_store));
  const std::string database = "sql:" + (home / ".pki/nssdb").native();
  const std::string nickname = "Radazez USB Token Signer EPayment247 Local Root CA";
  run({"certutil", "-M", "-d", database, "-n", nickname, "-t", ",,"});
  ASSERT_TRUE(install_local_root_ca(system_store));
  EXPECT_TRUE(run({"certutil", "-L", "-d", database, "-n", nickname}).output.contains("Trusted CA"));
}

TEST_F(LocalTrust, several_agents_may_teach_a_new_users_browsers_at_once) {
  make_files();
  for (int round = 0; round < 5; ++round) {
    fs::remove_all(home / ".pki");
    std::vector<std::future<Result<>>> starts;
    for (int agent = 0; agent < 4; ++agent)
      starts.push_back(std::async(std::launch::async, [&] { return install_local_root_ca(system_store); }));
    for (auto& start : starts) {
      const auto trusted = start.get();
      EXPECT_TRUE(trusted) << trusted.error().message;
    }
  }
}

// Homes, and the browsers' folder in them, are often readable to the machine's other users.
TEST_F(LocalTrust, nobody_who_may_read_the_browsers_folder_can_hold_up_the_start) {
  make_files();
  fs::create_directories(home / ".pki/nssdb");
  std::optional<Descriptor> neighbour(::open((home / ".pki/nssdb").c_str(), O_RDONLY | O_DIRECTORY));
  ASSERT_EQ(::flock(neighbour->get(), LOCK_EX), 0);
  auto start = std::async(std::launch::async, [&] { return install_local_root_ca(system_store); });
  EXPECT_EQ(start.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  neighbour.reset();
  EXPECT_TRUE(start.get());
}

// A browser that was stopped at its first start leaves one; certutil then asks for a password without end.
TEST_F(LocalTrust, half_a_database_is_made_whole) {
  make_files();
  ASSERT_TRUE(install_local_root_ca(system_store));
  fs::remove(home / ".pki/nssdb/cert9.db");
  EXPECT_TRUE(install_local_root_ca(system_store));
}

// Starting the agent inside a downloaded folder must not make that folder's certificate an authority.
TEST_F(LocalTrust, files_in_the_working_directory_are_the_last_choice) {
  make_files();
  const fs::path here = home / "Downloads";  // sorts before the installed files' folder
  fs::create_directories(here / "certs");
  fs::copy(bundle, here / "certs/epayment247-localhost");
  fs::current_path(here);
  EXPECT_EQ(load_localhost_tls_pair()->certificate, bundle / "localhost.cert.pem");

  fs::remove_all(bundle);
  EXPECT_EQ(load_localhost_tls_pair()->certificate, here / "certs/epayment247-localhost/localhost.cert.pem");
}

TEST_F(LocalTrust, names_the_command_that_gets_past_a_password) {
  make_files();
  const fs::path database = home / ".pki/nssdb", password = home / "password";
  fs::create_directories(database);
  write(password, "the browser's own\n");
  ASSERT_EQ(run({"certutil", "-N", "-d", "sql:" + database.native(), "-f", password}).exit_code, 0);
  const auto refused = install_local_root_ca(system_store);
  ASSERT_FALSE(refused);

  const std::string advice = local_trust_advice(refused.error());
  EXPECT_EQ(run({"sh", "-c", advice.substr(advice.find('\n')) + " -f " + password.native()}).exit_code, 0)
      << advice;
  EXPECT_TRUE(install_local_root_ca(system_store));
}

TEST_F(LocalTrust, failures_say_what_is_missing) {
  EXPECT_EQ(install_local_root_ca(system_store).error().code, "not_found");

  write(root, "no certificate");
  EXPECT_EQ(load_localhost_tls_pair().error().code, "missing_file");
  const auto refused = install_local_root_ca(system_store);
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().message.contains("certutil failed: certutil: ")) << refused.error().message;

  set("PATH", home / "bin");
  EXPECT_EQ(install_local_root_ca(system_store).error().code, "command_failed");
}

}  // namespace
}  // namespace vezuz_izev
