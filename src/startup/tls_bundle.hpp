#pragma once

#include <filesystem>

// The files that let a web page reach the agent over TLS. They are made on each user's machine when the agent
// is installed, never shipped.
namespace vezuz_izev {

inline constexpr const char* TLS_BUNDLE_DIRECTORY = "certs/epayment247-localhost";  // under several bases
inline constexpr const char* ROOT_CERTIFICATE_FILE = "root-ca.cert.pem";
inline constexpr const char* LOCALHOST_CERTIFICATE_FILE = "localhost.cert.pem";
inline constexpr const char* LOCALHOST_KEY_FILE = "localhost.key.pem";

// Paths, not content: every listener reads the files when it starts.
struct LocalhostTlsPair {
  std::filesystem::path certificate;
  std::filesystem::path private_key;

  bool operator==(const LocalhostTlsPair&) const = default;
};

}  // namespace vezuz_izev
