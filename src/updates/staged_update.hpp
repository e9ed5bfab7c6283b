#pragma once

#include "updates/updates.hpp"

// updates/pending.json, and the installer that it names: updates/v<version>/<asset name>.
namespace vezuz_izev::updates {

struct PendingMetadata {
  std::uint8_t schema_version = 1;
  std::string release_version;
  std::string asset_name;
  std::string sha256;
  std::uint64_t size = 0;
};

Result<std::filesystem::path> updates_dir(const std::filesystem::path& state_path);
std::filesystem::path installer_path(const std::filesystem::path& directory, const PendingMetadata& metadata);

// A reader finds the old record or the new one.
Result<> write_pending_metadata(const std::filesystem::path& directory, const PendingMetadata& metadata);

}  // namespace vezuz_izev::updates
