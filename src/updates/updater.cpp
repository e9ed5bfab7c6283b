#include <cstdlib>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "settings/settings.hpp"
#include "updates/download.hpp"
#include "updates/errors.hpp"
#include "updates/files.hpp"
#include "updates/platform.hpp"
#include "updates/staged_update.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;
using namespace updates;

// What is damaged counts as nothing, or it would keep every later release away.
bool is_staged(const fs::path& state_path, const ReleaseVersion& version) {
  const auto staged = load_staged_update(state_path).value_or(std::nullopt);
  return staged && staged->version == format_release_version(version);
}

Result<> stage_release(const fs::path& state_path, const Release& release) {
  auto directory = updates_dir(state_path);
  if (!directory) return pass_on(directory);
  const auto installer_name = platform_installer_asset();
  if (!installer_name) return no_platform_installer();
  auto assets = find_installer_assets(release, *installer_name);
  if (!assets) return pass_on(assets);

  auto checksum_file = fetch_checksum_file(assets->checksums);
  if (!checksum_file) return pass_on(checksum_file);
  auto expected = expected_checksum(*checksum_file, assets->installer);
  if (!expected) return pass_on(expected);

  const PendingMetadata metadata{.release_version = format_release_version(release.version),
                                 .asset_name = *installer_name,
                                 .sha256 = hex_lower(*expected),
                                 .size = assets->installer.size};
  const fs::path destination = installer_path(*directory, metadata);
  if (auto made = ensure_private_dir(*directory); !made) return made;
  if (auto made = ensure_private_dir(destination.parent_path()); !made) return made;
  if (auto downloaded = download_installer(assets->installer, destination, *expected); !downloaded)
    return downloaded;
  return write_pending_metadata(*directory, metadata);
}

}  // namespace

bool auto_update_disabled() {
  if (!parse_release_version(settings::BUILD_VERSION)) return true;
  const char* const value = std::getenv("VEZUZ_IZEV_AUTO_UPDATE_DISABLED");
  const std::string_view word = trim(value ? value : "");
  return word == "1" || word == "true" || word == "TRUE" || word == "yes" || word == "YES";
}

Result<std::optional<StagedUpdate>> run_auto_update(const fs::path& state_path) {
  auto answer = fetch_latest_release();
  if (!answer) return pass_on(answer);
  auto release = parse_release(*answer);
  if (!release) return pass_on(release);
  if (!is_newer_than_this_build(release->version) || is_staged(state_path, release->version))
    return std::nullopt;

  if (auto staged = stage_release(state_path, *release); !staged) return pass_on(staged);
  auto update = load_staged_update(state_path);
  if (update && !*update) return invalid_staging("downloaded update could not be loaded");
  return update;
}

}  // namespace vezuz_izev
