#include "updates/release.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/json_record.hpp"
#include "foundation/text.hpp"
#include "foundation/url.hpp"
#include "settings/settings.hpp"
#include "updates/errors.hpp"
#include "updates/files.hpp"

namespace vezuz_izev::updates {
namespace {

struct ListedRelease {
  std::string tag;
  bool draft = false;
  bool prerelease = false;
  std::vector<ReleaseAsset> assets;
};

JsonResult<ReleaseAsset> read_asset(const Json& value) {
  JsonRecord record(value, "ReleaseAsset");
  return record.finish(ReleaseAsset{
      .name = record.required("name", json_text),
      .url = record.required("browser_download_url", json_text),
      .size = record.required("size", json_integer<std::uint64_t>),
      .digest = record.optional("digest", json_text),
      .state = record.optional("state", json_text),
  });
}

JsonResult<ListedRelease> read_listed_release(std::string_view json) {
  auto value = parse_json(json);
  if (!value) return pass_on(value);
  JsonRecord record(*value, "Release");
  return record.finish(ListedRelease{
      .tag = record.required("tag_name", json_text),
      .draft = record.defaulted("draft", json_boolean),
      .prerelease = record.defaulted("prerelease", json_boolean),
      .assets = record.required("assets", json_list(read_asset)),
  });
}

Result<ReleaseAsset> find_release_asset(const std::vector<ReleaseAsset>& assets, std::string_view name) {
  const auto count = std::ranges::count(assets, name, &ReleaseAsset::name);
  if (count == 0) return invalid_release("required asset is missing");
  if (count > 1) return invalid_release("release contains duplicate assets");
  return *std::ranges::find(assets, name, &ReleaseAsset::name);
}

Result<> check_asset_url(const ReleaseAsset& asset, std::string_view tag) {
  const auto url = parse_url(asset.url);
  if (!url) return invalid_release("asset URL is malformed");
  const std::string path = fmt::format("/{}/{}/releases/download/{}/{}", settings::RELEASE_ORGANISATION,
                                       settings::RELEASE_REPOSITORY, tag, asset.name);
  if (url->scheme != "https" || url->host != settings::RELEASE_DOWNLOAD_HOST || url->has_credentials ||
      url->query || url->fragment || url->path != path)
    return invalid_release("asset URL is not trusted");
  return {};
}

Result<> check_asset_state(const ReleaseAsset& asset, std::uint64_t limit) {
  if (asset.size == 0 || asset.size > limit) return invalid_release("asset has an invalid size");
  if (asset.state && *asset.state != "uploaded") return invalid_release("asset upload is incomplete");
  return {};
}

Result<Sha256> parse_sha256sums(std::string_view text, std::string_view installer_name) {
  std::optional<Sha256> found;
  for (const std::string_view line : split(text, '\n')) {
    const std::vector<std::string_view> fields = split_words(line);
    if (fields.size() < 2) continue;
    if (fields.size() > 2) return invalid_release("invalid SHA256SUMS line");
    std::string_view name = fields[1];
    while (name.starts_with('*')) name.remove_prefix(1);  // the mark of binary mode
    if (name != installer_name) continue;

    const auto checksum = decode_sha256_hex(fields[0]);
    if (!checksum) return invalid_release("invalid SHA-256 checksum");
    if (found) return invalid_release("duplicate SHA-256 checksum");
    found = checksum;
  }
  if (!found) return invalid_release("installer checksum is missing");
  return *found;
}

}  // namespace

Result<Release> parse_release(std::string_view json) {
  auto listed = read_listed_release(json);
  if (!listed) return invalid_release("GitHub response is not valid JSON");
  if (listed->draft || listed->prerelease)
    return invalid_release("latest endpoint returned a draft or prerelease");
  const auto version = parse_release_version(listed->tag);
  if (!version) return invalid_release("release tag is not vYYYY.MM.DD.N");
  if (listed->tag != "v" + format_release_version(*version))
    return invalid_release("release tag is not canonical");
  return Release{std::move(listed->tag), *version, std::move(listed->assets)};
}

Result<InstallerAssets> find_installer_assets(const Release& release, std::string_view installer_name) {
  auto installer = find_release_asset(release.assets, installer_name);
  if (!installer) return pass_on(installer);
  auto checksums = find_release_asset(release.assets, "SHA256SUMS.txt");
  if (!checksums) return pass_on(checksums);
  for (const Result<>& checked :
       {check_asset_url(*installer, release.tag), check_asset_url(*checksums, release.tag),
        check_asset_state(*installer, INSTALLER_LIMIT), check_asset_state(*checksums, CHECKSUM_FILE_LIMIT)})
    if (!checked) return pass_on(checked);
  return InstallerAssets{std::move(*installer), std::move(*checksums)};
}

Result<Sha256> expected_checksum(std::string_view checksum_file, const ReleaseAsset& installer) {
  if (!is_utf8(checksum_file)) return invalid_release("checksum file is not UTF-8");
  auto listed = parse_sha256sums(checksum_file, installer.name);
  if (!listed || !installer.digest) return listed;

  constexpr std::string_view PREFIX = "sha256:";
  const std::string_view digest = *installer.digest;
  const auto stated =
      digest.starts_with(PREFIX) ? decode_sha256_hex(digest.substr(PREFIX.size())) : std::nullopt;
  if (!stated) return invalid_release("invalid GitHub asset digest");
  if (*stated != *listed) return invalid_release("GitHub digest and SHA256SUMS disagree");
  return listed;
}

}  // namespace vezuz_izev::updates
