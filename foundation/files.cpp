#include "foundation/files.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "foundation/descriptor.hpp"

namespace vezuz_izev {
namespace {

using std::filesystem::path;

std::unexpected<FileFailure> failed(const path& path) {
  return std::unexpected(FileFailure{path, std::error_code(errno, std::generic_category())});
}

// For a name that was free a moment ago. Where a file has one name only, as on exFAT, `link` always fails.
int take_free_name(const char* from, const char* to) {
  return ::link(from, to) == 0 ? 0 : errno == EEXIST ? -1 : ::rename(from, to);
}

// The content reaches the disk under a name of its own, which `give_name` then changes.
std::expected<void, FileFailure> write_beside(const path& target, std::string_view content,
                                              int (*give_name)(const char*, const char*)) {
  std::string temporary = target.parent_path() / fmt::format(".{}.XXXXXX", target.filename().native());
  const Descriptor file{::mkostemp(temporary.data(), O_CLOEXEC)};
  if (file.get() < 0) return failed(target);
  std::expected<void, FileFailure> outcome;
  if (!write_all(file.get(), content) || ::fsync(file.get()) != 0 ||
      give_name(temporary.c_str(), target.c_str()) != 0)
    outcome = failed(target);
  ::unlink(temporary.c_str());
  return outcome;
}

}  // namespace

bool write_all(int descriptor, std::string_view content) {
  while (!content.empty()) {
    const auto written = ::write(descriptor, content.data(), content.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return false;
    content.remove_prefix(static_cast<std::size_t>(written));
  }
  return true;
}

bool is_file(const path& path) {
  std::error_code ignored;
  return std::filesystem::is_regular_file(path, ignored);
}

std::expected<std::string, FileFailure> read_file(const path& path) {
  const Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC)};
  if (file.get() < 0) return failed(path);
  std::string content;
  char block[16384];
  while (true) {
    const auto count = ::read(file.get(), block, sizeof block);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return failed(path);
    if (count == 0) return content;
    content.append(block, static_cast<std::size_t>(count));
  }
}

std::expected<SecretBytes, FileFailure> read_secret_file(const path& path, std::size_t limit) {
  // Without O_NONBLOCK a pipe at this path would keep us waiting for its writer.
  const Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK)};
  if (file.get() < 0) return failed(path);
  SecretBytes content(limit);
  while (content.size() < limit) {
    const auto count = ::read(file.get(), content.data() + content.size(), limit - content.size());
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return failed(path);
    if (count == 0) break;
    content.resize(content.size() + static_cast<std::size_t>(count));
  }
  return content;
}

std::expected<void, FileFailure> replace_private_file(const path& target, std::string_view content) {
  return write_beside(target, content, ::rename);
}

std::expected<void, FileFailure> create_private_file(const path& path, std::string_view content) {
  if (struct stat ignored; ::lstat(path.c_str(), &ignored) == 0)
    return std::unexpected(FileFailure{path, std::make_error_code(std::errc::file_exists)});
  return write_beside(path, content, take_free_name);
}

std::expected<void, FileFailure> make_file_private(const path& path) {
  const Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK)};
  if (file.get() < 0 || ::fchmod(file.get(), 0600) != 0) return failed(path);
  return {};
}

}  // namespace vezuz_izev
