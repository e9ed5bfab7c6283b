#pragma once

#include <filesystem>
#include <optional>

#include "foundation/crypto.hpp"
#include "foundation/result.hpp"

// Newer releases: found, downloaded and verified, and kept in "updates" beside the state file until the
// person opens them. All of it blocks. An error's message is the whole text for people.
namespace vezuz_izev {

// By VEZUZ_IZEV_AUTO_UPDATE_DISABLED, or because this build is no release.
bool auto_update_disabled();

// An installer that was whole and newer than this build when it was last looked at.
struct StagedUpdate {
  std::string version;  // "2026.09.01.1"
  std::string asset_name;
  std::filesystem::path installer_path;
  Sha256 sha256{};
  std::uint64_t size = 0;
};

// What an earlier run has left. It reads the whole installer.
Result<std::optional<StagedUpdate>> load_staged_update(const std::filesystem::path& state_path);

// Stages the latest release. Nothing when that is no newer than this build, or is staged already. After a
// failure, what was staged before still is.
Result<std::optional<StagedUpdate>> run_auto_update(const std::filesystem::path& state_path);

// Verifies the file once more and hands it to the desktop. The program should end then.
Result<> open_installer(const StagedUpdate& update);

}  // namespace vezuz_izev
