#pragma once

#include <filesystem>

#include "updates/release.hpp"

// The requests to the release service.
namespace vezuz_izev::updates {

Result<std::string> fetch_latest_release();
Result<std::string> fetch_checksum_file(const ReleaseAsset& asset);

// Straight onto the disk. The destination is replaced only by a file of the right size and checksum.
Result<> download_installer(const ReleaseAsset& asset, const std::filesystem::path& destination,
                            const Sha256& expected);

}  // namespace vezuz_izev::updates
