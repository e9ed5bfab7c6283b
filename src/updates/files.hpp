#pragma once

#include <filesystem>
#include <optional>

#include "foundation/crypto.hpp"
#include "foundation/result.hpp"

// What updates need of the disk.
namespace vezuz_izev::updates {

constexpr std::uint64_t INSTALLER_LIMIT = 256 << 20;

Result<std::string> read_file_limited(const std::filesystem::path& file);  // of at most 64 KiB
Result<Sha256> sha256_file(const std::filesystem::path& file);             // of at most INSTALLER_LIMIT
std::optional<Sha256> decode_sha256_hex(std::string_view text);

// Whether a regular file of that size stands there itself, and not a link to one.
Result<bool> is_file_of_size(const std::filesystem::path& file, std::uint64_t size);

// Makes it if need be, and gives it the mode 0700. A link is refused.
Result<> ensure_private_dir(const std::filesystem::path& directory);

}  // namespace vezuz_izev::updates
