#pragma once

#include <gtest/gtest.h>

#include "tests/support/workbench.hpp"

namespace vezuz_izev::testing {

// A time-stamp authority of OpenSSL's making. Its certificate is authority.pem on the bench, its last answer
// `reply`.
class TimeAuthority {
 public:
  explicit TimeAuthority(const Workbench& bench) : bench_(bench) {
    bench_.write("settings", as_bytes(SETTINGS));
    bench_.write("serial", as_bytes("01"));
    make_certificate("authority", "critical,timeStamping");
  }

  void make_certificate(const std::string& name, const std::string& purpose) const {
    const auto outcome = bench_.run("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=Time -keyout " +
                                    name + ".key -out " + name + ".pem -addext extendedKeyUsage=" + purpose);
    ASSERT_EQ(outcome.status, 0) << outcome.output;
  }

  Bytes answer(ByteView query) const {
    bench_.write("query", query);
    const auto outcome = bench_.run("openssl ts -reply -config settings -queryfile query -out reply");
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    return bench_.read("reply");
  }

 private:
  static constexpr const char* SETTINGS = R"(
[tsa]
default_tsa = authority
[authority]
serial = serial
signer_cert = authority.pem
signer_key = authority.key
signer_digest = sha256
default_policy = 1.2.3.4
digests = sha256
)";

  const Workbench& bench_;
};

}  // namespace vezuz_izev::testing
