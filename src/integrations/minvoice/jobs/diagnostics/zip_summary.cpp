#include "integrations/minvoice/jobs/diagnostics/zip_summary.hpp"

#include "foundation/text.hpp"
#include "integrations/minvoice/client/calls.hpp"
#include "integrations/minvoice/jobs/diagnostics/redaction.hpp"
#include "integrations/minvoice/jobs/diagnostics/xml_outline.hpp"
#include "integrations/minvoice/jobs/zip_archive.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::size_t MOST_DESCRIBED_ENTRIES = 512;
constexpr std::size_t MOST_XML_BYTES = 64 << 20;  // of all entries together

class ZipScan {
 public:
  JsonObject describe(std::string_view bytes) {
    const bool is_too_large = bytes.size() > MAX_INVOICE_ZIP_BYTES;
    const ParseError parse_error = is_too_large ? "ZIP exceeds the 64 MiB diagnostics limit" : scan(bytes);
    return {
        {"suppliedBytes", bytes.size()},     {"rawZipSaved", !is_too_large},
        {"archiveEntryCount", entry_count_}, {"metadataTruncated", is_too_large || is_truncated()},
        {"parseError", parse_error},         {"entries", std::move(entries_)},
    };
  }

 private:
  using ParseError = std::optional<std::string_view>;

  ParseError scan(std::string_view bytes) {
    auto archive = ZipArchive::open(bytes, MOST_DESCRIBED_ENTRIES);
    if (!archive) return "response is not a valid ZIP archive";
    entry_count_ = archive->size();

    for (std::size_t index = 0; index < std::min(*entry_count_, MOST_DESCRIBED_ENTRIES); ++index) {
      auto entry = archive->entry(index);
      if (!entry) return "could not read a ZIP directory entry";
      entries_.emplace_back(JsonObject{
          {"index", index},
          {"name", redact_entry_name(entry->name)},
          {"compressedBytes", entry->compressed_size},
          {"uncompressedBytes", entry->declared_size},
          {"isDirectory", entry->is_directory()},
          {"xml", entry->xml_stem() ? Json(outline_of(*entry).json()) : Json()},
      });
    }
    return std::nullopt;
  }

  XmlOutline outline_of(ZipEntry& entry) {
    if (entry.declared_size > MAX_INVOICE_XML_BYTES)
      return {.parse_error = "XML entry exceeds the 8 MiB limit"};
    if (xml_bytes_ + entry.declared_size > MOST_XML_BYTES) {
      has_unread_xml_ = true;
      return {.parse_error = "XML metadata exceeds the cumulative extraction limit"};
    }
    xml_bytes_ += entry.declared_size;
    const auto xml = entry.read();
    if (!xml) return {.parse_error = "could not read XML entry"};
    if (!is_utf8(*xml)) return {.parse_error = "XML entry is not UTF-8"};
    return outline_xml(*xml, budget_);
  }

  bool is_truncated() const {
    return entry_count_ > MOST_DESCRIBED_ENTRIES || has_unread_xml_ || budget_.paths == 0 || budget_.ids == 0;
  }

  std::optional<std::size_t> entry_count_;
  JsonArray entries_;
  OutlineBudget budget_;
  std::size_t xml_bytes_ = 0;
  bool has_unread_xml_ = false;
};

}  // namespace

JsonObject scan_zip_metadata(std::string_view bytes) {
  return ZipScan().describe(bytes);
}

}  // namespace vezuz_izev::minvoice
