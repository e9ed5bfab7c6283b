#include "verification/trust_store.hpp"

#include <gmock/gmock.h>

#include "verifying.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using TrustStore = Verifying;

const std::string NOT_LOADED = "could not load one system trust anchor: ";

TEST_F(TrustStore, is_where_the_environment_says_and_else_where_the_distribution_has_it) {
  set("SSL_CERT_FILE", std::nullopt);
  set("SSL_CERT_DIR", "/a::/b");
  EXPECT_EQ(system_trust_sources().bundle, std::nullopt);
  EXPECT_THAT(system_trust_sources().directories, ElementsAre("/a", "/b"));

  set("SSL_CERT_DIR", ":");
  EXPECT_EQ(system_trust_sources().bundle, "/etc/ssl/certs/ca-certificates.crt");
  EXPECT_THAT(system_trust_sources().directories, ElementsAre("/etc/ssl/certs"));

  set("SSL_CERT_FILE", "");
  EXPECT_THAT(
      load_trust_store(system_trust_sources())->load_warnings,
      ElementsAre(NOT_LOADED + "failed to read PEM from file: No such file or directory (os error 2) at ''",
                  "the system trust store contained no usable X.509 roots"));
}

TEST_F(TrustStore, takes_each_root_once_and_passes_over_what_is_none) {
  write(home / "certs/any name", "# a comment\r\n" + root.pem() + root.key_pem());
  write(home / "certs/constrained", Issued::root(authority("Other", {"nameConstraints=DER:0500"})).pem());
  write(home / "certs/deeper/root.pem", Issued::root(authority("Deeper")).pem());
  std::filesystem::create_symlink("removed", home / "certs/link");

  const auto store = load_trust_store({home / "roots.pem", {home / "certs"}});
  ASSERT_EQ(store->trust_anchors.size(), 1u);
  EXPECT_EQ(store->trust_anchors[0].original.der(), root.der);
  EXPECT_THAT(store->load_warnings, IsEmpty());
}

TEST_F(TrustStore, reads_on_behind_every_fault_and_tells_of_it) {
  write(home / "roots.pem",
        "-----BEGIN CERTIFICATE-----\nMAA=\n-----END CERTIFICATE-----\n"
        "-----BEGIN CERTIFICATE-----\nM?A=\n-----END CERTIFICATE-----\n"
        "-----BEGIN CERTIFICATE--\n"
        "-----BEGIN CERTIFICATE-----\nMAA=\n" +
            root.pem());
  std::filesystem::create_directory(home / "certs");
  std::filesystem::create_symlink("loop", home / "certs/loop");

  const auto store = load_trust_store({home / "roots.pem", {home / "certs", "/no/such"}});
  const std::string not_pem = NOT_LOADED + "failed to read PEM from file: ";
  EXPECT_EQ(store->trust_anchors.size(), 1u);
  EXPECT_THAT(
      store->load_warnings,
      ElementsAre(not_pem + "base64 decode error: not canonical Base64",
                  not_pem + "illegal section start: -----BEGIN CERTIFICATE--",
                  not_pem + "missing section end marker: -----END CERTIFICATE-----",
                  NOT_LOADED + "failed to open file: Too many levels of symbolic links (os error 40) at '" +
                      (home / "certs/loop").string() + "'",
                  NOT_LOADED + "opening directory: No such file or directory (os error 2) at '/no/such'",
                  "ignored malformed system trust anchor: not a DER X.509 certificate"));
}

}  // namespace
}  // namespace vezuz_izev::testing
