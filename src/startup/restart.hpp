#pragma once

#include <filesystem>

#include "foundation/result.hpp"

namespace vezuz_izev {

// Starts the program anew in a second, without options. This must be the last act of the process: a new agent
// that finds the old one's activation port only brings its window forward, and ends.
Result<> restart_program(const std::filesystem::path& program);

}  // namespace vezuz_izev
