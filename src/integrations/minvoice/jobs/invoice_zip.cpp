#include "integrations/minvoice/jobs/invoice_zip.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "integrations/minvoice/jobs/zip_archive.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::size_t SPARE_ENTRIES = 8;  // for folders and the like
constexpr std::size_t MAX_EXPANDED_BYTES = 64 << 20;
constexpr const char* UNSAFE_NAME = "invoice ZIP filename is unsafe";

std::unexpected<ServiceError> invalid_zip(std::string message) {
  return failure("invalid_zip", std::move(message));
}

Result<std::set<Uuid>> read_requested(const std::vector<std::string>& ids) {
  std::set<Uuid> requested;
  for (const std::string& id : ids) {
    const auto uuid = parse_uuid(id);
    if (!uuid) return failure("invalid_invoice_id", "D-Erazado request contains an invalid invoice ID");
    if (!requested.insert(*uuid).second)
      return failure("invalid_invoice_id", "D-Erazado request contains a duplicate invoice ID");
  }
  return requested;
}

// The archive may end up in a diagnostics bundle, where somebody unpacks it.
bool is_safe_name(std::string name) {
  if (name.size() > 1 && name[1] == ':') return false;
  std::ranges::replace(name, '\\', '/');
  const std::string path = '/' + name + '/';
  return !path.contains("//") && !path.contains("/./") && !path.contains("/../");
}

struct Unpacked {
  std::vector<InvoiceXmlFile> files;
  std::set<Uuid> found;
  std::size_t bytes = 0;
};

Result<> unpack_entry(ZipEntry& entry, Unpacked& unpacked) {
  if (entry.is_directory()) return {};
  if (!is_safe_name(entry.name)) return invalid_zip(UNSAFE_NAME);
  const auto stem = entry.xml_stem();
  if (!stem) return {};
  if (stem->empty()) return invalid_zip("D-Erazado XML filename is empty");
  const auto uuid = parse_uuid(*stem);
  if (!uuid) return invalid_zip("D-Erazado XML filename does not contain a valid invoice GUID");
  if (!unpacked.found.insert(*uuid).second)
    return invalid_zip("D-Erazado ZIP contains a duplicate invoice GUID");

  if (entry.declared_size > MAX_INVOICE_XML_BYTES)
    return invalid_zip("D-Erazado XML exceeds the 8 MiB limit");
  unpacked.bytes += entry.declared_size;
  if (unpacked.bytes > MAX_EXPANDED_BYTES)
    return invalid_zip("D-Erazado ZIP expands beyond the 64 MiB limit");
  auto xml = entry.read();
  if (!xml) return invalid_zip("could not read invoice XML");
  if (!is_utf8(*xml)) return failure("invalid_xml", "invoice XML is not UTF-8");
  unpacked.files.push_back({format_uuid(*uuid), std::move(*xml)});
  return {};
}

// The person approves the invoices that were ticked, so others will not do, even when they are as many. The
// message then counts only the right ones.
Result<> check_complete(const std::set<Uuid>& found, const std::set<Uuid>& requested) {
  if (found == requested) return {};
  std::size_t returned = found.size();
  if (returned == requested.size())
    returned = std::ranges::count_if(found, [&](const Uuid& id) { return requested.contains(id); });
  return failure("missing_invoice_xml",
                 fmt::format("D-Erazado ZIP returned {} invoice XML file(s) for {} requested invoice(s)",
                             returned, requested.size()));
}

}  // namespace

Result<std::vector<InvoiceXmlFile>> extract_invoice_zip(std::string_view zip,
                                                        const std::vector<std::string>& requested_ids) {
  if (zip.size() > MAX_INVOICE_ZIP_BYTES)
    return failure("download_too_large", "invoice ZIP exceeds the 64 MiB limit");
  auto requested = read_requested(requested_ids);
  if (!requested) return pass_on(requested);
  const std::size_t most_entries = requested->size() + SPARE_ENTRIES;
  auto archive = ZipArchive::open(zip, most_entries);
  if (!archive) return invalid_zip("D-Erazado response is not a valid ZIP");
  if (archive->size() > most_entries) return invalid_zip("D-Erazado ZIP contains too many entries");
  if (archive->has_zero_in_name()) return invalid_zip(UNSAFE_NAME);

  Unpacked unpacked;
  for (std::size_t index = 0; index < archive->size(); ++index) {
    auto entry = archive->entry(index);
    if (!entry) return invalid_zip("could not read invoice ZIP entry");
    if (auto taken = unpack_entry(*entry, unpacked); !taken) return pass_on(taken);
  }
  if (auto complete = check_complete(unpacked.found, *requested); !complete) return pass_on(complete);
  return std::move(unpacked.files);
}

}  // namespace vezuz_izev::minvoice
