#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vezuz_izev::updates {

struct ReleaseVersion {
  std::uint16_t year;
  std::uint8_t month;
  std::uint8_t day;
  std::uint16_t build;

  auto operator<=>(const ReleaseVersion&) const = default;
};

// "2026.08.02.1" on a day that exists, also after a "v" and with more or fewer leading zeros.
std::optional<ReleaseVersion> parse_release_version(std::string_view text);
std::string format_release_version(const ReleaseVersion& version);  // the canonical text, without "v"

bool is_newer_than_this_build(const ReleaseVersion& version);

}  // namespace vezuz_izev::updates
