#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "async/process.hpp"
#include "foundation/bytes.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev::testing {

// A self-signed certificate and its key in PEM files, made by the OpenSSL command.
struct TlsFiles {
  explicit TlsFiles(const std::string& name) {
    const std::string stem = ::testing::TempDir() + "/tls-" + new_uuid();
    certificate = stem + ".cert.pem";
    key = stem + ".key.pem";
    const auto outcome = run_command({.arguments = {"openssl",
                                                    "req",
                                                    "-x509",
                                                    "-newkey",
                                                    "ec",
                                                    "-pkeyopt",
                                                    "ec_paramgen_curve:P-256",
                                                    "-nodes",
                                                    "-days",
                                                    "2",
                                                    "-subj",
                                                    "/CN=some name",
                                                    "-addext",
                                                    "subjectAltName=DNS:" + name + ",IP:127.0.0.1",
                                                    "-addext",
                                                    "basicConstraints=critical,CA:FALSE",
                                                    "-out",
                                                    certificate,
                                                    "-keyout",
                                                    key}});
    EXPECT_TRUE(outcome && outcome->succeeded())
        << (outcome ? outcome->error_output : outcome.error().message);
  }
  ~TlsFiles() {
    std::filesystem::remove(certificate);
    std::filesystem::remove(key);
  }

  Bytes der() const {
    const auto outcome =
        run_command({.arguments = {"openssl", "x509", "-in", certificate, "-outform", "DER"}});
    return copy_bytes(as_bytes(outcome->output));
  }

  std::filesystem::path certificate, key;
};

}  // namespace vezuz_izev::testing
