#pragma once

#include "document-signing/pdf_file.hpp"

namespace vezuz_izev {

// New and changed objects of a document, to be written behind its last byte: the format's incremental update.
class PdfUpdate {
 public:
  PdfUpdate(PdfFile& file, std::size_t document_size);

  std::uint32_t new_number() { return next_number_++; }

  // Answers where the object's text begins, counted from the start of the whole document.
  std::size_t write(std::uint32_t number, std::string_view text, std::uint32_t generation = 0);
  std::uint32_t add(std::string_view text);  // under a new number, which it answers

  // The text of one of the document's dictionaries with changes, as `PdfDictionary::with` makes it.
  std::string changed(const PdfDictionary& dictionary, const std::vector<PdfEntry>& changes);

  // One of its arrays with one more reference, written out where it was only referred to.
  std::string extended(std::string_view array, std::uint32_t item);

  // Everything written, with a cross-reference section in the form that the document ends with. Refused
  // (`invalid_pdf`) when something was changed that had not been read whole, or that readers disagree on:
  // what some of them show would be lost.
  Result<std::string> finish();

 private:
  struct Written {
    std::uint32_t number;
    std::uint32_t generation;
    std::size_t offset;  // as the cross-reference section counts
  };
  using Ranges = std::vector<std::vector<Written>>;  // of consecutive numbers

  std::size_t end() const { return document_size_ + text_.size(); }
  Ranges ranges();
  std::string continued_trailer(std::vector<PdfEntry> changes);
  void write_table();
  void write_stream_section();

  PdfFile& file_;
  std::size_t document_size_;
  std::uint32_t next_number_;
  std::string text_ = "\n";  // the document need not end with a line end
  std::vector<Written> written_;
  bool would_lose_entries_ = false;
};

// A stream object's text; /Length is set in its dictionary.
std::string pdf_stream(std::string_view dictionary, std::string_view data);

}  // namespace vezuz_izev
