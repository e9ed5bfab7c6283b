#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct zip;
struct zip_file;

// An archive in memory that somebody else has made. What reading it costs is known beforehand.
namespace vezuz_izev::minvoice {

struct ZipCloser {
  void operator()(zip* archive) const;
  void operator()(zip_file* entry) const;
};

// Must not outlive its archive.
class ZipEntry {
 public:
  std::string name;  // UTF-8
  std::uint64_t compressed_size = 0;
  std::uint64_t declared_size = 0;

  bool is_directory() const { return name.ends_with('/') || name.ends_with('\\'); }

  // The file's name without its folders and its ".xml"; nothing for another kind of entry.
  std::optional<std::string_view> xml_stem() const;

  // Takes memory for the declared size, so judge that first. Nothing for damaged data, or another size.
  std::optional<std::string> read();

 private:
  friend class ZipArchive;
  std::unique_ptr<zip_file, ZipCloser> data_;
};

class ZipArchive {
 public:
  // Nothing for what is no archive. The bytes must outlive it.
  static std::optional<ZipArchive> open(std::string_view bytes, std::size_t most_entries);

  std::size_t size() const { return size_; }  // all entries, of which only the first `most_entries` are read
  bool has_zero_in_name() const { return has_zero_in_name_; }  // which the entry's `name` shows as a space

  // Nothing for one that is encrypted, or neither stored nor deflated.
  std::optional<ZipEntry> entry(std::size_t index);

 private:
  std::size_t size_ = 0;
  std::string end_;  // what libzip reads behind the bytes
  std::unique_ptr<zip, ZipCloser> archive_;
  bool has_zero_in_name_ = false;
};

}  // namespace vezuz_izev::minvoice
