#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

// Light or dark: what the desktop prefers.
namespace vezuz_izev {

enum class Appearance : std::uint8_t { automatic, light, dark };

// A GNOME interface setting as its tool prints it, quotes included.
std::optional<std::string> query_gsettings(const std::string& key);

// Reads the environment, then the settings. May run another program and wait for it.
bool detect_dark_mode(
    const std::function<std::optional<std::string>(const std::string&)>& setting = query_gsettings);

}  // namespace vezuz_izev
