#include "dialect/local_files.hpp"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <cerrno>

#include "foundation/descriptor.hpp"
#include "foundation/files.hpp"

namespace vezuz_izev {
namespace {

using std::filesystem::path;
using Status = struct stat;

std::unexpected<ServiceError> file_failure(int number = errno) {
  return failure("file_unusable", std::generic_category().message(number));
}

Result<> require_regular(const Status& status) {
  if (S_ISDIR(status.st_mode)) return file_failure(EISDIR);
  if (!S_ISREG(status.st_mode)) return failure("file_unusable", "Not a regular file");
  return {};
}

struct RegularFile {
  Descriptor descriptor;
  Status status{};
};

Result<RegularFile> open_regular(const path& path, int access) {
  // The system would read the name up to its zero byte; and opening a device may already do something.
  if (path.native().contains('\0')) return file_failure(EINVAL);
  RegularFile file;
  if (::stat(path.c_str(), &file.status) != 0) return file_failure();
  if (auto regular = require_regular(file.status); !regular) return pass_on(regular);
  file.descriptor = Descriptor(::open(path.c_str(), access | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
  if (file.descriptor.get() < 0 || ::fstat(file.descriptor.get(), &file.status) != 0) return file_failure();
  if (auto regular = require_regular(file.status); !regular) return pass_on(regular);
  return file;
}

// `errno` then says why. The file manager's shares let access() have its way, and open an old file for
// writing only to append. Those that cannot append at all judge when the file is replaced.
bool is_write_protected(const path& path) {
  const Descriptor file(::open(path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
  return file.get() < 0 && errno != EOPNOTSUPP;
}

Result<> require_unchanged(const path& path, std::string_view as_read) {
  auto now = read_regular_file(path);
  if (!now) return pass_on(now);
  if (*now != as_read) return failure("file_changed", "the file was changed while it was being signed");
  return {};
}

// A new file beside the one that it will replace. It is removed unless it has done so, or is all there is.
class Successor {
 public:
  explicit Successor(path target)
      : target_(std::move(target)), name_(target_.parent_path() / ".vezuz-izev.XXXXXX") {}
  ~Successor() {
    if (is_spare_) ::unlink(name_.c_str());
  }

  // With both of these `errno` says why not.
  bool create() {
    file_ = Descriptor(::mkostemp(name_.data(), O_CLOEXEC));
    is_spare_ = file_.get() >= 0;
    return is_spare_ && take_owner_and_rights();
  }
  bool write(std::string_view content) {
    return write_all(file_.get(), content) && ::fsync(file_.get()) == 0;
  }

  // For a target that nobody here has open: an office share lets no open file be replaced.
  Result<> take_over() {
    file_.close();
    if (!takes_name(target_)) {
      auto refused = file_failure();
      // Some shares remove the old file before they refuse, and this one is then all there is. Only opening
      // the old one tells: its name and size are remembered for a while.
      is_spare_ = open_regular(target_, O_RDONLY).has_value();
      if (is_spare_) return refused;
      if (!takes_name(target_)) return stay_visible(std::move(refused.error().message));
    }
    is_spare_ = false;
    ::fsync(Descriptor(::open(target_.parent_path().c_str(), O_RDONLY | O_CLOEXEC)).get());
    return {};
  }

 private:
  // Only what differs is set: the file system of a memory stick may know neither owners nor modes.
  bool take_owner_and_rights() {
    Status old{}, now{};
    if (::stat(target_.c_str(), &old) != 0 || ::fstat(file_.get(), &now) != 0) return false;
    if ((now.st_uid != old.st_uid || now.st_gid != old.st_gid) &&
        ::fchown(file_.get(), old.st_uid, old.st_gid) != 0)
      return false;

    // Without its access list, the mode would give the whole group what the list gave to one colleague.
    constexpr const char* ACCESS_LIST = "system.posix_acl_access";
    std::vector<char> list(XATTR_SIZE_MAX);
    const auto size = ::getxattr(target_.c_str(), ACCESS_LIST, list.data(), list.size());
    if (size <= 0)
      ::fremovexattr(file_.get(), ACCESS_LIST);  // one that the folder hands down
    else if (::fsetxattr(file_.get(), ACCESS_LIST, list.data(), static_cast<std::size_t>(size), 0) != 0)
      return false;
    return now.st_mode == old.st_mode || ::fchmod(file_.get(), old.st_mode & ALLPERMS) == 0;
  }

  bool takes_name(const path& name) const { return ::rename(name_.c_str(), name.c_str()) == 0; }

  // Beside where the old document stood: "declaration-signed.a1B2c3.xml".
  std::unexpected<ServiceError> stay_visible(std::string refusal) {
    path seen = target_.parent_path() / target_.stem();
    seen += "-signed" + name_.substr(name_.rfind('.')) + target_.extension().native();
    return failure("file_unusable",
                   refusal + "; the signed document is " + (takes_name(seen) ? seen.native() : name_));
  }

  path target_;
  std::string name_;
  Descriptor file_;
  bool is_spare_ = false;
};

// What reaches beyond the old end goes first, so that a full disk is met before an old byte is lost.
Result<> write_in_place(int file, std::size_t old_size, std::string_view content) {
  const auto write_at = [&](std::size_t offset, std::string_view piece) {
    return ::lseek(file, static_cast<off_t>(offset), SEEK_SET) >= 0 && write_all(file, piece);
  };
  const auto cut_at = [&](std::size_t size) { return ::ftruncate(file, static_cast<off_t>(size)) == 0; };

  const std::size_t overlap = std::min(old_size, content.size());
  if (!write_at(overlap, content.substr(overlap)) || ::fsync(file) != 0) {
    auto failed = file_failure();
    cut_at(old_size);
    return failed;
  }
  if (!write_at(0, content.substr(0, overlap)) || !cut_at(content.size()) || ::fsync(file) != 0)
    return file_failure();
  return {};
}

Result<> rewrite_now(const path& named, std::string_view as_read, std::string_view content) {
  std::error_code unresolved;
  const path target = std::filesystem::canonical(named, unresolved);
  if (unresolved == std::errc::no_such_file_or_directory) {
    const auto created = create_private_file(named, content);
    return created ? Result<>() : file_failure(created.error().reason.value());
  }
  if (unresolved) return file_failure(unresolved.value());

  // A rename needs no right to the old file, and would replace it all the same.
  if (is_write_protected(target)) return file_failure();

  Successor successor(target);
  const int refusal = successor.create() ? 0 : errno;
  const bool is_forbidden = refusal == EACCES || refusal == EPERM || refusal == EROFS;
  if (refusal != 0 && !is_forbidden) return file_failure(refusal);
  if (refusal == 0 && !successor.write(content)) return file_failure();
  if (auto unchanged = require_unchanged(target, as_read); !unchanged) return unchanged;
  if (refusal == 0) return successor.take_over();

  auto old = open_regular(target, O_WRONLY);
  return old ? write_in_place(old->descriptor.get(), as_read.size(), content) : file_failure(refusal);
}

}  // namespace

Task<Result<FileChoice>> choose_local_file(SigningService& service, FileChooserMode mode,
                                           CancellationSignal& cancellation) {
  auto reply = service.ui->request_file(mode);
  if (co_await first_of(cancellation, reply.settled()) == 0)
    co_return std::unexpected(website_disconnected_error());
  auto choice = reply.take();
  if (!choice) co_return failure("confirmation_unavailable", "the native confirmation UI is not available");
  co_return std::move(*choice);
}

Result<std::string> read_regular_file(const path& path) {
  auto opened = open_regular(path, O_RDONLY);
  if (!opened) return pass_on(opened);
  const auto& [file, status] = *opened;
  if (std::cmp_greater(status.st_size, LARGEST_LOCAL_FILE)) return file_failure(EFBIG);

  // No further than the size that it tells: some of the kernel's regular files have no end.
  std::string content(static_cast<std::size_t>(status.st_size), '\0');
  std::size_t size = 0;
  while (size < content.size()) {
    const auto count = ::read(file.get(), content.data() + size, content.size() - size);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return file_failure();
    if (count == 0) break;
    size += static_cast<std::size_t>(count);
  }
  content.resize(size);
  return content;
}

Task<Result<>> rewrite_regular_file(std::filesystem::path path, std::string as_read, std::string content) {
  return run_blocking([path = std::move(path), as_read = std::move(as_read), content = std::move(content)] {
    return rewrite_now(path, as_read, content);
  });
}

}  // namespace vezuz_izev
