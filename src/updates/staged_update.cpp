#include "updates/staged_update.hpp"

#include "async/process.hpp"
#include "foundation/files.hpp"
#include "foundation/json_record.hpp"
#include "updates/errors.hpp"
#include "updates/files.hpp"
#include "updates/platform.hpp"
#include "updates/release_version.hpp"

namespace vezuz_izev {

namespace fs = std::filesystem;

namespace updates {
namespace {

constexpr const char* PENDING_FILE = "pending.json";

JsonResult<PendingMetadata> parse_pending_metadata(std::string_view text) {
  auto value = parse_json(text);
  if (!value) return pass_on(value);
  JsonRecord record(*value, "PendingMetadata");
  return record.finish(PendingMetadata{
      .schema_version = record.required("schemaVersion", json_integer<std::uint8_t>),
      .release_version = record.required("releaseVersion", json_text),
      .asset_name = record.required("assetName", json_text),
      .sha256 = record.required("sha256", json_text),
      .size = record.required("size", json_integer<std::uint64_t>),
  });
}

// Nothing when no record stands there, or one that this build has left behind.
Result<std::optional<PendingMetadata>> read_pending_metadata(const fs::path& directory) {
  if (std::error_code error; !fs::exists(directory / PENDING_FILE, error) && !error) return std::nullopt;
  auto text = read_file_limited(directory / PENDING_FILE);
  if (!text) return pass_on(text);
  auto metadata = parse_pending_metadata(*text);
  if (!metadata) return invalid_staging("pending.json is invalid");
  if (metadata->schema_version != 1) return invalid_staging("unsupported pending schema");
  const auto version = parse_release_version(metadata->release_version);
  if (!version) return invalid_staging("invalid pending release version");
  if (format_release_version(*version) != metadata->release_version || !is_newer_than_this_build(*version))
    return std::nullopt;
  return std::move(*metadata);
}

Result<> verify_installer(const StagedUpdate& update, std::unexpected<ServiceError> wrong_size) {
  auto has_its_size = is_file_of_size(update.installer_path, update.size);
  if (!has_its_size) return pass_on(has_its_size);
  if (!*has_its_size) return wrong_size;
  auto digest = sha256_file(update.installer_path);
  if (!digest) return pass_on(digest);
  if (*digest != update.sha256) return checksum_mismatch();
  return {};
}

}  // namespace

Result<fs::path> updates_dir(const fs::path& state_path) {
  if (!state_path.has_parent_path()) return invalid_staging("state path has no parent");
  return state_path.parent_path() / "updates";
}

fs::path installer_path(const fs::path& directory, const PendingMetadata& metadata) {
  return directory / ("v" + metadata.release_version) / metadata.asset_name;
}

Result<> write_pending_metadata(const fs::path& directory, const PendingMetadata& metadata) {
  const JsonObject record{{"schemaVersion", metadata.schema_version},
                          {"releaseVersion", metadata.release_version},
                          {"assetName", metadata.asset_name},
                          {"sha256", metadata.sha256},
                          {"size", metadata.size}};
  const auto written = replace_private_file(directory / PENDING_FILE, write_json(record));
  if (!written) return io_failure(written.error().reason.message());
  return {};
}

}  // namespace updates

using namespace updates;

Result<std::optional<StagedUpdate>> load_staged_update(const fs::path& state_path) {
  auto directory = updates_dir(state_path);
  if (!directory) return pass_on(directory);
  auto pending = read_pending_metadata(*directory);
  if (!pending) return pass_on(pending);
  if (!*pending) return std::nullopt;
  const PendingMetadata& metadata = **pending;

  const auto asset_name = platform_installer_asset();
  if (!asset_name) return no_platform_installer();
  if (metadata.asset_name != *asset_name || metadata.size == 0 || metadata.size > INSTALLER_LIMIT)
    return invalid_staging("pending asset does not match this platform");
  const auto digest = decode_sha256_hex(metadata.sha256);
  if (!digest) return invalid_staging("pending SHA-256 is invalid");

  StagedUpdate update{.version = metadata.release_version,
                      .asset_name = metadata.asset_name,
                      .installer_path = installer_path(*directory, metadata),
                      .sha256 = *digest,
                      .size = metadata.size};
  if (auto verified = verify_installer(update, size_mismatch()); !verified) return pass_on(verified);
  return update;
}

Result<> open_installer(const StagedUpdate& update) {
  const auto asset_name = platform_installer_asset();
  if (!asset_name) return no_platform_installer();
  if (update.asset_name != *asset_name || update.installer_path.filename() != *asset_name)
    return invalid_staging("unexpected installer path");
  if (auto verified = verify_installer(update, checksum_mismatch()); !verified) return verified;

  const auto opened = leave_running({"xdg-open", update.installer_path});
  if (!opened) return installer_not_opened(opened.error().message);
  return {};
}

}  // namespace vezuz_izev
