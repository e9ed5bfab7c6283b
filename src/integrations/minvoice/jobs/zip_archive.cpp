#include "integrations/minvoice/jobs/zip_archive.hpp"

#include <zip.h>

#include "foundation/text.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::string_view DIRECTORY_ENTRY = "PK\1\2";
constexpr std::string_view END_RECORD = "PK\5\6";
constexpr std::string_view LONG_END_LOCATOR = "PK\6\7";
constexpr std::size_t DIRECTORY_ENTRY_SIZE = 46;
constexpr std::size_t LOCATOR_SIZE = 20;
constexpr std::size_t END_RECORD_REACH = 66 << 10;  // from the archive's end: a comment may follow it

std::string_view from(std::string_view bytes, std::uint64_t offset) {
  return bytes.substr(std::min<std::uint64_t>(offset, bytes.size()));
}

// Little-endian; bytes beyond the end are zero.
std::uint64_t number_at(std::string_view record, std::size_t offset, std::size_t size) {
  const std::string_view digits = from(record, offset).substr(0, size);
  std::uint64_t number = 0;
  for (std::size_t i = digits.size(); i-- > 0;) number = number << 8 | static_cast<std::uint8_t>(digits[i]);
  return number;
}

std::string_view directory_of(std::string_view bytes, std::size_t end_record) {
  const std::string_view locator = end_record < LOCATOR_SIZE ? "" : bytes.substr(end_record - LOCATOR_SIZE);
  if (!locator.starts_with(LONG_END_LOCATOR)) return from(bytes, number_at(bytes.substr(end_record), 16, 4));
  return from(bytes, number_at(from(bytes, number_at(locator, 8, 8)), 48, 8));
}

// libzip takes some 280 bytes of memory for each entry before it says how many there are. It tries every end
// record that it finds, and reads on past the count that one names; so the entries that they lead to are
// counted, until there are too many.
std::size_t count_entries(std::string_view bytes, std::size_t most_entries) {
  std::size_t count = 0;
  std::size_t end_record = bytes.find(END_RECORD, bytes.size() - std::min(bytes.size(), END_RECORD_REACH));
  for (; end_record != bytes.npos && count <= most_entries;
       end_record = bytes.find(END_RECORD, end_record + 1)) {
    for (auto entry = directory_of(bytes, end_record); entry.starts_with(DIRECTORY_ENTRY); ++count) {
      const auto name_extra_and_comment =
          number_at(entry, 28, 2) + number_at(entry, 30, 2) + number_at(entry, 32, 2);
      entry = from(entry, DIRECTORY_ENTRY_SIZE + name_extra_and_comment);
    }
  }
  return count;
}

}  // namespace

void ZipCloser::operator()(zip* archive) const {
  zip_discard(archive);
}

void ZipCloser::operator()(zip_file* entry) const {
  zip_fclose(entry);
}

std::optional<std::string_view> ZipEntry::xml_stem() const {
  constexpr std::string_view ENDING = ".xml";
  const std::string_view file = std::string_view(name).substr(name.find_last_of("/\\") + 1);  // npos + 1 is 0
  if (!ascii_lower(file).ends_with(ENDING)) return std::nullopt;
  return file.substr(0, file.size() - ENDING.size());
}

// libzip reads on past the declared size, and tests the checksum only when it is asked for more than there
// is. One byte of room serves both.
std::optional<std::string> ZipEntry::read() {
  std::string content(declared_size + 1, '\0');
  std::size_t size = 0;
  zip_int64_t came = 0;
  do {
    came = zip_fread(data_.get(), content.data() + size, content.size() - size);
    if (came < 0) return std::nullopt;
    size += static_cast<std::size_t>(came);
  } while (came > 0 && size < content.size());
  if (size != declared_size) return std::nullopt;
  content.pop_back();
  return content;
}

std::expected<ZipArchive, ZipArchive::Refusal> ZipArchive::open(std::string_view bytes,
                                                                std::size_t most_entries) {
  if (bytes.empty()) return std::unexpected(Refusal{});  // libzip would begin a new archive
  if (const std::size_t count = count_entries(bytes, most_entries); count > most_entries)
    return std::unexpected(Refusal{count});

  zip_source_t* const source = zip_source_buffer_create(bytes.data(), bytes.size(), 0, nullptr);
  if (!source) throw std::bad_alloc();
  ZipArchive opened;
  opened.archive_.reset(zip_open_from_source(source, ZIP_RDONLY, nullptr));
  if (opened.archive_) return opened;
  zip_source_free(source);
  return std::unexpected(Refusal{});
}

std::size_t ZipArchive::size() const {
  return static_cast<std::size_t>(zip_get_num_entries(archive_.get(), 0));
}

std::optional<ZipEntry> ZipArchive::entry(std::size_t index) {
  zip_stat_t facts;
  if (zip_stat_index(archive_.get(), index, ZIP_FL_ENC_STRICT, &facts) != 0) return std::nullopt;
  if (facts.comp_method != ZIP_CM_STORE && facts.comp_method != ZIP_CM_DEFLATE) return std::nullopt;

  ZipEntry entry;
  entry.data_.reset(zip_fopen_index(archive_.get(), index, 0));
  if (!entry.data_) return std::nullopt;
  entry.name = valid_utf8(facts.name);
  entry.compressed_size = facts.comp_size;
  entry.declared_size = facts.size;
  return entry;
}

}  // namespace vezuz_izev::minvoice
