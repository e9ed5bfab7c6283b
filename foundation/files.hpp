#pragma once

#include <expected>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

#include "foundation/secret.hpp"

// Small files, read and written whole.
namespace vezuz_izev {

struct FileFailure {
  std::filesystem::path path;  // the one that could not be used
  std::error_code reason;
};

// False when a write fails; `errno` then says why.
bool write_all(int descriptor, std::string_view content);

// Follows links. A path that cannot be looked at is no file.
bool is_file(const std::filesystem::path& path);

std::expected<std::string, FileFailure> read_file(const std::filesystem::path& path);

// The first `limit` bytes of a key's file, through no buffer but the one returned. A link is not followed.
std::expected<SecretBytes, FileFailure> read_secret_file(const std::filesystem::path& path,
                                                         std::size_t limit);

// For its user only (0600), and all or nothing: the content goes to a file of its own beside the target, onto
// the disk, and then over the target.
std::expected<void, FileFailure> replace_private_file(const std::filesystem::path& target,
                                                      std::string_view content);

// The same, but never in place of what stands at the path: that fails with `file_exists`.
std::expected<void, FileFailure> create_private_file(const std::filesystem::path& path,
                                                     std::string_view content);

// Sets the mode 0600. A link is not followed: that fails with `too_many_symbolic_link_levels`.
std::expected<void, FileFailure> make_file_private(const std::filesystem::path& path);

}  // namespace vezuz_izev
