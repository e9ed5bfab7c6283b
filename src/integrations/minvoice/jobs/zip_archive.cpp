#include "integrations/minvoice/jobs/zip_archive.hpp"

#include <zip.h>

#include "foundation/text.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::string_view DIRECTORY_ENTRY = "PK\1\2";
constexpr std::string_view END_RECORD = "PK\5\6";
constexpr std::string_view LONG_END_LOCATOR = "PK\6\7";
constexpr std::size_t DIRECTORY_ENTRY_SIZE = 46;
constexpr std::size_t END_RECORD_SIZE = 22;
constexpr std::size_t LOCATOR_SIZE = 20;
constexpr std::size_t END_RECORD_REACH = 66 << 10;  // from the archive's end: a comment may follow it

// Writers need some hundred bytes for times, owners and long sizes. libzip takes eight times the memory.
constexpr std::size_t LARGEST_EXTRA_FIELDS = 4096;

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

void append_number(std::string& record, std::uint64_t number, std::size_t size) {
  for (; size > 0; --size, number >>= 8) record += static_cast<char>(number);
}

std::string_view directory_of(std::string_view bytes, std::size_t end_record) {
  const std::string_view locator = end_record < LOCATOR_SIZE ? "" : bytes.substr(end_record - LOCATOR_SIZE);
  if (!locator.starts_with(LONG_END_LOCATOR)) return from(bytes, number_at(bytes.substr(end_record), 16, 4));
  return from(bytes, number_at(from(bytes, number_at(locator, 8, 8)), 48, 8));
}

// What the last end record leads to. A comment may hold something that looks like one, and leads nowhere.
std::string_view find_directory(std::string_view bytes) {
  const std::size_t reach = std::min(bytes.size(), END_RECORD_REACH);
  for (std::size_t from_end = END_RECORD_SIZE; from_end <= reach; ++from_end) {
    const std::size_t end_record = bytes.size() - from_end;
    if (!bytes.substr(end_record).starts_with(END_RECORD)) continue;
    const std::string_view directory = directory_of(bytes, end_record);
    const bool is_empty = directory.starts_with(END_RECORD);
    if (is_empty || directory.starts_with(DIRECTORY_ENTRY)) return directory;
  }
  return {};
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

// libzip reads the directory once for each end record that it finds near the end, and every entry before it
// says how many there are. So it is shown one record of our own, behind more room than it looks through, and
// in it no more entries than will be asked for.
std::optional<ZipArchive> ZipArchive::open(std::string_view bytes, std::size_t most_entries) {
  const std::string_view directory = find_directory(bytes);
  if (directory.empty()) return std::nullopt;
  ZipArchive opened;
  std::size_t shown_entries = 0, shown_bytes = 0;
  for (auto entry = directory; entry.starts_with(DIRECTORY_ENTRY); ++opened.size_) {
    const std::size_t name_size = number_at(entry, 28, 2), extra_fields = number_at(entry, 30, 2);
    opened.has_zero_in_name_ |= from(entry, DIRECTORY_ENTRY_SIZE).substr(0, name_size).contains('\0');
    entry = from(entry, DIRECTORY_ENTRY_SIZE + name_size + extra_fields + number_at(entry, 32, 2));
    if (shown_entries == most_entries) continue;
    if (extra_fields > LARGEST_EXTRA_FIELDS) return std::nullopt;
    ++shown_entries;
    shown_bytes = directory.size() - entry.size();
  }

  std::string& end = opened.end_;
  end.assign(END_RECORD_REACH, '\0');
  end += END_RECORD;
  append_number(end, 0, 4);  // disks
  for (int twice = 0; twice < 2; ++twice) append_number(end, shown_entries, 2);
  append_number(end, shown_bytes, 4);
  append_number(end, static_cast<std::size_t>(directory.data() - bytes.data()), 4);
  append_number(end, 0, 2);  // a comment

  zip_buffer_fragment_t parts[] = {
      {reinterpret_cast<zip_uint8_t*>(const_cast<char*>(bytes.data())), bytes.size()},
      {reinterpret_cast<zip_uint8_t*>(end.data()), end.size()}};
  zip_source_t* const source = zip_source_buffer_fragment_create(parts, std::size(parts), 0, nullptr);
  if (!source) throw std::bad_alloc();
  opened.archive_.reset(zip_open_from_source(source, ZIP_RDONLY, nullptr));
  if (opened.archive_) return opened;
  zip_source_free(source);
  return std::nullopt;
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
