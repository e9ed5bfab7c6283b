#include "integrations/minvoice/jobs/diagnostics/bundles.hpp"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <mutex>

#include "foundation/encoding.hpp"
#include "foundation/files.hpp"
#include "foundation/text.hpp"
#include "foundation/time.hpp"
#include "foundation/user_directories.hpp"
#include "integrations/minvoice/client/calls.hpp"
#include "integrations/minvoice/jobs/diagnostics/redaction.hpp"
#include "integrations/minvoice/jobs/diagnostics/zip_summary.hpp"

namespace vezuz_izev::minvoice {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t MOST_BUNDLES = 3;
constexpr std::uintmax_t MOST_BYTES = 128 << 20;
constexpr std::string_view BUNDLE_PREFIX = "bundle-";

std::string manifest_of(const MinvoiceDiagnosticsRequest& request, UtcTime now) {
  JsonArray ids;
  for (const std::string& id : request.requested_ids)
    ids.emplace_back(canonical_guid(id, "[invalid invoice id redacted]"));
  return write_indented_json(JsonObject{
      {"schemaVersion", 1},
      {"timestamp", rfc3339(now, 3)},
      {"stage", request.stage},
      {"error",
       JsonObject{{"code", request.error.code}, {"message", redact_error_message(request.error.message)}}},
      {"requestedIds", std::move(ids)},
      {"zip", request.response_zip ? Json(scan_zip_metadata(*request.response_zip)) : Json()},
  });
}

void make_directories(const fs::path& directory) {
  fs::path level;
  for (const fs::path& name : directory) ::mkdir((level /= name).c_str(), 0700);
}

// The three levels are ours. A link among them would lead invoices to a place that others may read.
std::optional<fs::path> private_bundle_root() {
  if (!std::getenv("XDG_STATE_HOME") && !std::getenv("HOME")) return std::nullopt;
  fs::path root = user_state_directory();
  if (std::ranges::count(root, fs::path("..")) != 0) return std::nullopt;
  for (const char* level : {"vezuz_izev", "diagnostics", "minvoice"}) {
    make_directories(root /= level);
    if (!fs::is_directory(fs::symlink_status(root))) return std::nullopt;
    fs::permissions(root, fs::perms::owner_all);
  }
  return root;
}

// "bundle-", milliseconds, "-" and 32 digits. Whatever else stands in the folder is not ours to remove.
bool is_bundle_name(std::string_view name) {
  if (!name.starts_with(BUNDLE_PREFIX)) return false;
  name.remove_prefix(BUNDLE_PREFIX.size());
  const std::size_t dash = name.find_first_not_of("0123456789");
  return dash != 0 && dash != name.npos && name[dash] == '-' && name.size() == dash + 33 &&
         decode_hex(name.substr(dash + 1));
}

struct Bundle {
  fs::file_time_type time;
  fs::path path;
  std::uintmax_t bytes = 0;

  auto operator<=>(const Bundle&) const = default;
};

std::vector<Bundle> bundles_oldest_first(const fs::path& root) {
  std::vector<Bundle> bundles;
  for (const auto& entry : fs::directory_iterator(root)) {
    if (!is_bundle_name(entry.path().filename().native()) || !fs::is_directory(entry.symlink_status()))
      continue;
    Bundle& bundle = bundles.emplace_back(entry.last_write_time(), entry.path());
    for (const auto& file : fs::directory_iterator(bundle.path))
      if (fs::is_regular_file(file.symlink_status())) bundle.bytes += file.file_size();
  }
  std::ranges::sort(bundles);
  return bundles;
}

void make_room_for(std::uintmax_t new_bytes, const fs::path& root) {
  const std::vector<Bundle> bundles = bundles_oldest_first(root);
  std::size_t count = bundles.size() + 1;
  std::uintmax_t bytes = new_bytes;
  for (const Bundle& bundle : bundles) bytes += bundle.bytes;
  for (const Bundle& oldest : bundles) {
    if (count <= MOST_BUNDLES && bytes <= MOST_BYTES) return;
    fs::remove_all(oldest.path);
    --count;
    bytes -= oldest.bytes;
  }
}

std::optional<fs::path> write_bundle(std::string_view manifest, const std::string* zip, UtcTime now) {
  const auto root = private_bundle_root();
  if (!root) return std::nullopt;
  make_room_for(manifest.size() + (zip ? zip->size() : 0), *root);

  const auto milliseconds = std::chrono::floor<std::chrono::milliseconds>(now.time_since_epoch()).count();
  const fs::path bundle =
      *root / fmt::format("{}{}-{}", BUNDLE_PREFIX, milliseconds, hex_lower(random_uuid()));
  if (::mkdir(bundle.c_str(), 0700) != 0) return std::nullopt;
  if ((!zip || create_private_file(bundle / "response.zip", *zip)) &&
      create_private_file(bundle / "manifest.json", manifest))
    return bundle;
  fs::remove_all(bundle);
  return std::nullopt;
}

}  // namespace

std::optional<fs::path> write_minvoice_diagnostics(const MinvoiceDiagnosticsRequest& request) {
  const UtcTime now = system_time();
  const std::string manifest = manifest_of(request, now);  // may take seconds, which no other job waits for
  const std::string* zip = request.response_zip.get();

  // Two writers would each remove what the other is measuring.
  static std::mutex one_writer;
  std::lock_guard lock(one_writer);
  try {
    return write_bundle(manifest, zip && zip->size() <= MAX_INVOICE_ZIP_BYTES ? zip : nullptr, now);
  } catch (const fs::filesystem_error&) {
    return std::nullopt;  // whichever step the disk refuses, there is no bundle, and nobody asks why
  }
}

}  // namespace vezuz_izev::minvoice
