#pragma once

#include <vector>

#include "foundation/crypto.hpp"
#include "foundation/result.hpp"
#include "updates/release_version.hpp"

// What the release service says, and how much of it is believed.
namespace vezuz_izev::updates {

constexpr std::uint64_t CHECKSUM_FILE_LIMIT = 64 << 10;

struct ReleaseAsset {
  std::string name;
  std::string url;
  std::uint64_t size = 0;
  std::optional<std::string> digest;  // the service's own: "sha256:..."
  std::optional<std::string> state;
};

struct Release {
  std::string tag;
  ReleaseVersion version{};
  std::vector<ReleaseAsset> assets;
};

// Only a published release with a canonical tag.
Result<Release> parse_release(std::string_view json);

struct InstallerAssets {
  ReleaseAsset installer;
  ReleaseAsset checksums;
};

// Each is there once, wholly uploaded, of a sensible size, and at its place in our own repository.
Result<InstallerAssets> find_installer_assets(const Release& release, std::string_view installer_name);

// The installer's line in the checksum file, unless the service's own digest contradicts it.
Result<Sha256> expected_checksum(std::string_view checksum_file, const ReleaseAsset& installer);

}  // namespace vezuz_izev::updates
