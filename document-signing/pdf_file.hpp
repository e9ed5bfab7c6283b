#pragma once

#include <map>
#include <optional>
#include <vector>

#include "document-signing/pdf_syntax.hpp"
#include "foundation/result.hpp"

namespace vezuz_izev {

struct PdfObject {
  std::uint32_t number = 0;
  std::uint32_t generation = 0;
  std::string_view value;   // empty where the document has no such object
  std::string_view stream;  // what follows the keyword "stream", to the end of the file
};

// The objects of a PDF that stands in memory, found through its cross-reference tables and streams and read
// when they are asked for. A damaged document is refused, not repaired: readers would disagree on what was
// signed.
class PdfFile {
 public:
  // The text must outlive the file. Errors are `invalid_pdf`.
  static Result<PdfFile> open(std::string_view text);

  PdfObject object(std::uint32_t number);
  std::string_view resolve(std::string_view value);  // the value itself, or what it refers to
  PdfDictionary dictionary(std::string_view value) { return PdfDictionary(resolve(value)); }
  std::optional<std::string_view> stream_data(const PdfObject& object);  // as stored

  // What the value refers to is listed as in use, but does not stand where it should. Viewers that repair
  // damage still find it.
  bool is_lost(std::string_view value);

  // What an update needs to continue the document.
  const PdfDictionary& trailer() const { return trailer_; }
  bool uses_cross_reference_stream() const { return uses_stream_; }
  std::size_t header_offset() const { return header_; }  // every offset in the file counts from here
  std::size_t newest_section() const { return newest_section_; }
  std::uint32_t next_number() const;

  // The reading limit was reached: objects that were asked for since then only seemed to be absent.
  bool is_exhausted() const { return allowance_ == 0; }

 private:
  enum class Where : std::uint8_t { unknown, nowhere, in_file, in_stream };
  struct Location {  // small, because there can be millions
    Where where : 2 = Where::unknown;
    std::uint64_t index : 22 = 0;     // in the object stream
    std::uint64_t position : 40 = 0;  // offset, or number of the object stream
  };
  struct ObjectStream {
    struct Member {
      std::uint32_t number;
      std::uint32_t offset;
    };
    std::string text;
    std::vector<Member> members;
  };

  PdfFile(std::string_view text, std::size_t header, std::uint64_t newest_section)
      : text_(text), header_(header), newest_section_(newest_section) {}

  bool read_sections();
  std::optional<PdfDictionary> read_section(std::uint64_t offset);
  std::optional<PdfDictionary> read_table(std::string_view rest);
  std::optional<PdfDictionary> read_stream_section(std::uint64_t offset);
  bool add_location(std::int64_t number, Where where, std::uint64_t position, std::uint64_t index = 0);
  Location location(std::uint32_t number) const;

  PdfObject object_at(std::uint64_t offset);
  std::string_view object_in_stream(const Location& location, std::uint32_t number);
  std::optional<ObjectStream> read_object_stream(std::uint64_t number);
  std::optional<std::string> decoded_stream(const PdfObject& object);

  // What a document may make us read in all, decompressed bytes included. Without a limit a few kilobytes
  // that unpack to gigabytes, or objects that lie inside each other, would stop the program.
  bool spend(std::size_t bytes);
  std::string_view paid_for(std::string_view (*take)(std::string_view&), std::string_view& rest);
  std::size_t allowance_ = 64 << 20;

  std::string_view text_;
  std::size_t header_ = 0;
  std::uint64_t newest_section_ = 0;
  bool uses_stream_ = false;
  std::int64_t declared_size_ = 0;  // the largest /Size of its trailers
  PdfDictionary trailer_;
  std::vector<Location> locations_{1};  // by object number; there is no object 0
  std::map<std::uint64_t, std::optional<ObjectStream>> object_streams_;
};

}  // namespace vezuz_izev
