#pragma once

#include <expected>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

// Small files, read and written whole.
namespace vezuz_izev {

struct FileFailure {
  std::filesystem::path path;  // the one that could not be used
  std::error_code reason;
};

// Follows links. A path that cannot be looked at is no file.
bool is_file(const std::filesystem::path& path);

std::expected<std::string, FileFailure> read_file(const std::filesystem::path& path);

// For its user only (0600), and all or nothing: the content goes to a file of its own beside the target, onto
// the disk, and then over the target.
std::expected<void, FileFailure> replace_private_file(const std::filesystem::path& target,
                                                      std::string_view content);

}  // namespace vezuz_izev
