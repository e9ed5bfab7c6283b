#include "foundation/user_directories.hpp"

#include <cstdlib>

namespace vezuz_izev {
namespace {

using std::filesystem::path;

std::optional<path> from_variable(const char* name) {
  const char* value = std::getenv(name);
  return value && *value ? std::optional<path>(value) : std::nullopt;
}

std::optional<path> directory(const char* variable, const char* place_under_home) {
  if (auto chosen = from_variable(variable)) return chosen;
  const auto home = from_variable("HOME");
  return home ? std::optional(*home / place_under_home) : std::nullopt;
}

}  // namespace

path user_state_directory() {
  if (const char* chosen = std::getenv("XDG_STATE_HOME")) return chosen;
  const char* home = std::getenv("HOME");
  return path(home ? home : ".") / ".local/state";
}

std::optional<path> user_data_directory() {
  return directory("XDG_DATA_HOME", ".local/share");
}

std::optional<path> user_config_directory() {
  return directory("XDG_CONFIG_HOME", ".config");
}

}  // namespace vezuz_izev
