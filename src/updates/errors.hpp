#pragma once

#include <cerrno>
#include <system_error>

#include "foundation/result.hpp"

namespace vezuz_izev::updates {

inline auto io_failure(const std::string& reason) {
  return failure("io", "I/O error: " + reason);
}

inline auto last_io_failure() {
  return io_failure(std::generic_category().message(errno));
}

inline auto http_failure(const std::string& reason) {
  return failure("http", "HTTP error: " + reason);
}

inline auto invalid_release(const std::string& reason) {
  return failure("release_metadata", "invalid release metadata: " + reason);
}

inline auto invalid_staging(const std::string& reason) {
  return failure("staged_metadata", "invalid staged update metadata: " + reason);
}

inline auto no_platform_installer() {
  return failure("no_platform_installer", "the current platform does not have a published installer");
}

inline auto checksum_mismatch() {
  return failure("checksum_mismatch", "downloaded installer failed SHA-256 verification");
}

inline auto size_mismatch() {
  return failure("size_mismatch", "downloaded installer size does not match the GitHub release");
}

inline auto installer_not_opened(const std::string& reason) {
  return failure("open_installer", "cannot open the downloaded installer: " + reason);
}

}  // namespace vezuz_izev::updates
