#include "updates/platform.hpp"

#include <set>

#include "foundation/text.hpp"
#include "updates/files.hpp"

namespace vezuz_izev::updates {
namespace {

struct Family {
  std::string_view installer;
  std::string_view distributions;
};

// The first that fits.
constexpr Family FAMILIES[] = {
    {"direr-linux-x86_64.rpm", "ol rhel rocky fedora centos almalinux"},
    {"direr-linux-amd64.deb", "pop linuxmint debian ubuntu"},
};

// What the distribution says it is, or is like.
std::set<std::string> distribution_names(std::string_view os_release) {
  std::set<std::string> names;
  for (const std::string_view line : split(os_release, '\n')) {
    const std::size_t equals = line.find('=');
    const std::string_view key = trim(line.substr(0, equals));
    if (equals == line.npos || (key != "ID" && key != "ID_LIKE")) continue;
    std::string_view value = trim(line.substr(equals + 1));
    while (value.starts_with('"')) value.remove_prefix(1);
    while (value.ends_with('"')) value.remove_suffix(1);
    for (const std::string_view word : split_words(value)) names.insert(ascii_lower(word));
  }
  return names;
}

}  // namespace

std::optional<std::string> installer_asset_for(std::string_view os_release) {
  if (!is_utf8(os_release)) return std::nullopt;
  const std::set<std::string> names = distribution_names(os_release);
  for (const auto& [installer, distributions] : FAMILIES)
    for (const std::string_view distribution : split_words(distributions))
      if (names.contains(std::string(distribution))) return std::string(installer);
  return std::nullopt;
}

std::optional<std::string> platform_installer_asset() {
  return installer_asset_for(read_file_limited("/etc/os-release").value_or(""));
}

}  // namespace vezuz_izev::updates
