#pragma once

#include <filesystem>
#include <optional>

// Where a desktop user's programs keep their things. Nothing here is created or made absolute.
namespace vezuz_izev {

// XDG_STATE_HOME whenever it is set, even to nothing; else under HOME, else under the working directory. The
// PKCS#11 module finds the agent's key by the same rule, so both must read the variables alike.
std::filesystem::path user_state_directory();

// XDG_DATA_HOME and XDG_CONFIG_HOME, else their places under HOME. A variable set to nothing counts as unset;
// nothing where HOME is missing too.
std::optional<std::filesystem::path> user_data_directory();
std::optional<std::filesystem::path> user_config_directory();

}  // namespace vezuz_izev
