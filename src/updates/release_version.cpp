#include "updates/release_version.hpp"

#include <fmt/format.h>

#include <chrono>

#include "foundation/text.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev::updates {

std::optional<ReleaseVersion> parse_release_version(std::string_view text) {
  if (text.starts_with('v')) text.remove_prefix(1);
  const std::vector<std::string_view> parts = split(text, '.');
  if (parts.size() != 4) return std::nullopt;
  const auto year = parse_decimal<std::uint16_t>(parts[0]);
  const auto month = parse_decimal<std::uint8_t>(parts[1]);
  const auto day = parse_decimal<std::uint8_t>(parts[2]);
  const auto build = parse_decimal<std::uint16_t>(parts[3]);
  if (!year || !month || !day || !build || *year < 2020 || *year > 9999) return std::nullopt;
  if (!(std::chrono::year(*year) / *month / *day).ok()) return std::nullopt;
  return ReleaseVersion{*year, *month, *day, *build};
}

std::string format_release_version(const ReleaseVersion& version) {
  return fmt::format("{:04}.{:02}.{:02}.{}", version.year, version.month, version.day, version.build);
}

bool is_newer_than_this_build(const ReleaseVersion& version) {
  const auto own = parse_release_version(settings::BUILD_VERSION);
  return own && version > *own;
}

}  // namespace vezuz_izev::updates
