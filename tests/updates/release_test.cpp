#include "updates/release.hpp"

#include <gtest/gtest.h>

#include "tests/support/release_service.hpp"
#include "updates/platform.hpp"

namespace vezuz_izev::updates {
namespace {

using testing::INSTALLER_NAME;

TEST(ReleaseVersion, is_a_real_day_and_a_number) {
  for (const auto text : {"v2026.08.02.1", "2026.8.2.1", "+2026.08.02.01"})
    EXPECT_EQ(format_release_version(parse_release_version(text).value()), "2026.08.02.1") << text;
  for (const auto text : {"2019.12.31.1", "2026.13.01.1", "2026.02.29.1", "2026.08.02", "2026.08.02.1.",
                          "2026.08.02.x", "2026.08.02.65536", "2026.264.02.1", "vv2026.08.02.1", ""})
    EXPECT_FALSE(parse_release_version(text)) << text;
  EXPECT_TRUE(parse_release_version("2024.02.29.3"));
  EXPECT_GT(parse_release_version("2026.09.01.0"), parse_release_version("2026.08.31.10"));
}

TEST(Platform, finds_the_installer_by_what_the_distribution_is_or_is_like) {
  const std::pair<const char*, const char*> cases[] = {
      {"ID=fedora", "direr-linux-x86_64.rpm"},
      {"NAME=x\r\n ID = \"ubuntu\"\r\n", "direr-linux-amd64.deb"},
      {"ID=Pop", "direr-linux-amd64.deb"},
      {"ID=debian\nID_LIKE=\"other rhel\"", "direr-linux-x86_64.rpm"},
      {"ID=arch\nNAME=debian\nID", "none"},
      {"ID=debian\n\xff", "none"},
  };
  for (const auto& [text, installer] : cases)
    EXPECT_EQ(installer_asset_for(text).value_or("none"), installer) << text;
}

TEST(Release, is_believed_only_when_published_whole_and_at_our_own_address) {
  const std::tuple<std::string, std::string, std::string> changes[] = {
      {"//releases.example", "//RELEASES.example:8443", ""},
      {R"("uploaded")", "null", ""},
      {R"("assets")", R"("tag_name":"v2026.09.01.1","assets")", "GitHub response is not valid JSON"},
      {R"("assets")", R"("prerelease":true,"assets")", "latest endpoint returned a draft or prerelease"},
      {R"("assets")", R"("draft":true,"assets")", "latest endpoint returned a draft or prerelease"},
      {"v2026.09.01.1", "v2026.02.30.1", "release tag is not vYYYY.MM.DD.N"},
      {"v2026.09.01.1", "v2026.9.1.1", "release tag is not canonical"},
      {"SHA256SUMS.txt", "other.txt", "required asset is missing"},
      {"SHA256SUMS.txt", INSTALLER_NAME, "release contains duplicate assets"},
      {"https://", "", "asset URL is malformed"},
      {"https://", "http://", "asset URL is not trusted"},
      {"https://", "https://me@", "asset URL is not trusted"},
      {"releases.example", "releases.example.evil.example", "asset URL is not trusted"},
      {"download/", "download/../../../../evil/vezuz-izev/releases/download/", "asset URL is not trusted"},
      {"1/SHA256SUMS.txt", "1/SHA256SUMS.txt?", "asset URL is not trusted"},
      {"1/SHA256SUMS.txt", "2/SHA256SUMS.txt", "asset URL is not trusted"},
      {"300000", "0", "asset has an invalid size"},
      {"300000", "268435457", "asset has an invalid size"},
      {":88", ":65537", "asset has an invalid size"},
      {"uploaded", "starter", "asset upload is incomplete"},
  };
  for (const auto& [before, after, fault] : changes) {
    std::string listing = testing::Publication().listing();
    listing.replace(listing.find(before), before.size(), after);
    const auto release = parse_release(listing);
    const auto assets = release ? find_installer_assets(*release, INSTALLER_NAME) : pass_on(release);
    EXPECT_EQ(assets ? "" : assets.error().message, fault.empty() ? "" : "invalid release metadata: " + fault)
        << after;
  }
}

TEST(Checksums, name_the_installer_once_and_agree_with_the_service) {
  const std::string hash(64, 'a'), line = hash + "  app.deb\n";
  const std::tuple<std::string, std::optional<std::string>, std::string> cases[] = {
      {"\r\nlonely\r\nnonsense app.rpm\r\n " + std::string(64, 'A') + " *app.deb\r\n", std::nullopt, ""},
      {line, "sha256:" + std::string(64, 'A'), ""},
      {line + "\xff", std::nullopt, "checksum file is not UTF-8"},
      {line + hash + " read me.txt", std::nullopt, "invalid SHA256SUMS line"},
      {line + "abcd app.deb", std::nullopt, "invalid SHA-256 checksum"},
      {line + line, std::nullopt, "duplicate SHA-256 checksum"},
      {hash + " app.rpm", std::nullopt, "installer checksum is missing"},
      {line, "sha512:" + hash, "invalid GitHub asset digest"},
      {line, "sha256:" + std::string(64, 'b'), "GitHub digest and SHA256SUMS disagree"},
  };
  for (const auto& [file, digest, fault] : cases) {
    const auto found = expected_checksum(file, {.name = "app.deb", .digest = digest});
    EXPECT_EQ(found ? hex_lower(*found) : found.error().message,
              fault.empty() ? hash : "invalid release metadata: " + fault)
        << file;
  }
}

}  // namespace
}  // namespace vezuz_izev::updates
