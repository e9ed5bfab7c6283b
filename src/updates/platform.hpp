#pragma once

#include <optional>
#include <string>
#include <string_view>

// The name under which the installer for a Linux distribution is published.
namespace vezuz_izev::updates {

std::optional<std::string> installer_asset_for(std::string_view os_release);  // the text of /etc/os-release
std::optional<std::string> platform_installer_asset();                        // for this machine

}  // namespace vezuz_izev::updates
