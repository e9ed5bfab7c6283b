#include "updates/files.hpp"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <functional>

#include "foundation/descriptor.hpp"
#include "foundation/encoding.hpp"
#include "foundation/running_digest.hpp"
#include "updates/errors.hpp"

namespace vezuz_izev::updates {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t BLOCK_SIZE = 64 << 10;
constexpr std::uint64_t SMALL_FILE_LIMIT = 64 << 10;

// False when the file is longer than `limit`.
Result<bool> read_blocks(const fs::path& path, std::uint64_t limit,
                         const std::function<void(ByteView)>& take) {
  // Without O_NONBLOCK a pipe at this path would keep us waiting for its writer.
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (file.get() < 0) return last_io_failure();
  Bytes block(BLOCK_SIZE);
  for (std::uint64_t total = 0;;) {
    const auto count = ::read(file.get(), block.data(), block.size());
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return last_io_failure();
    if (count == 0) return true;
    total += static_cast<std::uint64_t>(count);
    if (total > limit) return false;
    take(ByteView(block).first(static_cast<std::size_t>(count)));
  }
}

}  // namespace

Result<std::string> read_file_limited(const fs::path& file) {
  std::string content;
  auto fits = read_blocks(file, SMALL_FILE_LIMIT, [&](ByteView block) { content += as_text(block); });
  if (!fits) return pass_on(fits);
  if (!*fits) return io_failure("file exceeds size limit");
  return content;
}

Result<Sha256> sha256_file(const fs::path& file) {
  RunningSha256 digest;
  auto fits = read_blocks(file, INSTALLER_LIMIT, [&](ByteView block) { digest.add(block); });
  if (!fits) return pass_on(fits);
  if (!*fits) return size_mismatch();
  return digest.finish();
}

std::optional<Sha256> decode_sha256_hex(std::string_view text) {
  Sha256 digest{};
  const auto bytes = decode_hex(text);
  if (!bytes || bytes->size() != digest.size()) return std::nullopt;
  std::ranges::copy(*bytes, digest.begin());
  return digest;
}

Result<bool> is_file_of_size(const fs::path& file, std::uint64_t size) {
  struct stat status{};
  if (::lstat(file.c_str(), &status) != 0) return last_io_failure();
  return S_ISREG(status.st_mode) && std::cmp_equal(status.st_size, size);
}

Result<> ensure_private_dir(const fs::path& directory) {
  std::error_code error;
  fs::create_directories(directory, error);
  if (error) return io_failure(error.message());
  if (!fs::is_directory(fs::symlink_status(directory, error)))
    return io_failure("update path is not a private directory");
  if (::chmod(directory.c_str(), 0700) != 0) return last_io_failure();
  return {};
}

}  // namespace vezuz_izev::updates
