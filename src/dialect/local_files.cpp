#include "dialect/local_files.hpp"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "foundation/descriptor.hpp"
#include "foundation/files.hpp"

namespace vezuz_izev {
namespace {

std::optional<std::string> read_now(const std::filesystem::path& path) {
  // The system would read the name up to its zero byte; and opening a device may already do something.
  if (path.native().contains('\0') || !is_file(path)) return std::nullopt;
  const Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY)};
  struct stat status{};
  if (file.get() < 0 || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
  if (std::cmp_greater(status.st_size, LARGEST_LOCAL_FILE)) return std::nullopt;

  // No further than the size that it tells: some of the kernel's regular files have no end.
  std::string content(static_cast<std::size_t>(status.st_size), '\0');
  std::size_t size = 0;
  while (size < content.size()) {
    const auto count = ::read(file.get(), content.data() + size, content.size() - size);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return std::nullopt;
    if (count == 0) break;
    size += static_cast<std::size_t>(count);
  }
  content.resize(size);
  return content;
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

Task<std::optional<std::string>> read_regular_file(std::filesystem::path path) {
  return run_blocking([path = std::move(path)] { return read_now(path); });
}

}  // namespace vezuz_izev
