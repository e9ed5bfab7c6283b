#include "desktop/appearance.hpp"

#include <cstdlib>

#include "async/process.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr auto GSETTINGS_TIME_LIMIT = Milliseconds(2000);

bool says_dark(const std::string& text) {
  return ascii_lower(text).contains("dark");
}

bool variable_says_dark(const char* name) {
  const char* value = std::getenv(name);
  return value && is_utf8(value) && says_dark(value);
}

}  // namespace

std::optional<std::string> query_gsettings(const std::string& key) {
  for (const char* program : {"/usr/bin/gsettings", "gsettings"}) {
    const auto outcome = run_command({.arguments = {program, "get", "org.gnome.desktop.interface", key},
                                      .time_limit = GSETTINGS_TIME_LIMIT});
    if (outcome && outcome->succeeded()) return std::string(trim(outcome->output));
  }
  return {};
}

bool detect_dark_mode(const std::function<std::optional<std::string>(const std::string&)>& setting) {
  if (variable_says_dark("GTK_THEME") || variable_says_dark("COLOR_SCHEME")) return true;
  if (setting("color-scheme").value_or("").contains("prefer-dark")) return true;
  return says_dark(setting("gtk-theme").value_or(""));
}

}  // namespace vezuz_izev
