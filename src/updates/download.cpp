#include "updates/download.hpp"

#include <fcntl.h>
#include <fmt/format.h>

#include "foundation/descriptor.hpp"
#include "foundation/files.hpp"
#include "foundation/running_digest.hpp"
#include "net/client.hpp"
#include "settings/settings.hpp"
#include "updates/errors.hpp"

namespace vezuz_izev::updates {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr std::uint64_t RELEASE_LIMIT = 1 << 20;

// The body is returned where no sink takes it.
Result<std::string> get(const std::string& url, std::uint64_t limit, std::unexpected<ServiceError> too_large,
                        std::function<bool(std::string_view)> sink = {}) {
  auto response = fetch_now({.url = url,
                             .headers = {{"User-Agent", "vezuz-izev-auto-updater"},
                                         {"Accept", "application/vnd.github+json"},
                                         {"x-github-api-version", "2022-11-28"}},
                             .connect_limit = 10s,
                             .total_limit = 600s,
                             .redirects = 5,
                             .response_limit = limit,
                             .sink = std::move(sink)});
  if (!response && response.error().code == "response_too_large") return too_large;
  if (!response && was_answered(response.error())) return io_failure(response.error().message);
  if (!response) return http_failure(response.error().message);
  if (!response->succeeded()) return http_failure(fmt::format("{} for {}", response->status_text(), url));
  return std::move(response->body);
}

Result<std::string> get_small(const std::string& url, std::uint64_t limit) {
  return get(url, limit, invalid_release("download exceeds size limit"));
}

Result<> receive_installer(const ReleaseAsset& asset, const fs::path& path, const Sha256& expected) {
  const Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (file.get() < 0) return last_io_failure();

  RunningSha256 digest;
  std::uint64_t size = 0;
  Result<> written;
  auto received = get(asset.url, asset.size, size_mismatch(), [&](std::string_view piece) {
    digest.add(as_bytes(piece));
    size += piece.size();
    if (!write_all(file.get(), piece)) written = last_io_failure();
    return written.has_value();
  });
  if (!written) return written;
  if (!received) return pass_on(received);
  if (::fsync(file.get()) != 0) return last_io_failure();
  if (size != asset.size) return size_mismatch();
  if (digest.finish() != expected) return checksum_mismatch();
  return {};
}

}  // namespace

Result<std::string> fetch_latest_release() {
  return get_small(fmt::format("https://{}/repos/{}/{}/releases/latest", settings::RELEASE_API_HOST,
                               settings::RELEASE_ORGANISATION, settings::RELEASE_REPOSITORY),
                   RELEASE_LIMIT);
}

Result<std::string> fetch_checksum_file(const ReleaseAsset& asset) {
  return get_small(asset.url, CHECKSUM_FILE_LIMIT);
}

Result<> download_installer(const ReleaseAsset& asset, const fs::path& destination, const Sha256& expected) {
  const fs::path part = destination.native() + ".part";
  // A program that ended in the middle of a download has left one.
  if (::unlink(part.c_str()) != 0 && errno != ENOENT) return last_io_failure();

  Result<> outcome = receive_installer(asset, part, expected);
  if (outcome && ::rename(part.c_str(), destination.c_str()) != 0) outcome = last_io_failure();
  if (!outcome) ::unlink(part.c_str());
  return outcome;
}

}  // namespace vezuz_izev::updates
