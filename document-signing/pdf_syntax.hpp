#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Values of a PDF, read as views of the text they stand in. Nothing is copied, and a value that nobody asks
// about costs no more than skipping it, so a document cannot make the reader work or remember much more than
// its own size.
namespace vezuz_izev {

// Moves `rest` behind the next value and answers its text; empty at the end or where the text is no value.
// A reference ("12 0 R") is one value.
std::string_view take_pdf_value(std::string_view& rest);

// The same for one token: a bracket, a string, a name, a number or a word.
std::string_view take_pdf_token(std::string_view& rest);

std::optional<std::int64_t> pdf_integer(std::string_view value);
std::optional<double> pdf_number(std::string_view value);
std::optional<std::uint32_t> pdf_reference(std::string_view value);  // the object's number
bool is_pdf_name(std::string_view value, std::string_view name);     // is_pdf_name(value, "/Page")
std::optional<std::string> pdf_text(std::string_view value);         // a text string, in UTF-8
std::string_view pdf_array_items(std::string_view value);  // for take_pdf_value; empty for another kind

struct PdfEntry {
  std::string_view key;  // with its "/"
  std::string_view value;
};

class PdfDictionary {
 public:
  PdfDictionary() = default;
  explicit PdfDictionary(std::string_view value);  // empty for another kind of value

  // dictionary["/Kids"]; empty where it is absent. Of a key that stands twice the last counts, as in viewers.
  std::string_view operator[](std::string_view key) const;
  const std::vector<PdfEntry>& entries() const& { return entries_; }
  bool empty() const { return entries_.empty(); }

  // False where reading stopped at something that is no entry. Viewers pass over it and see the entries
  // behind.
  bool is_whole() const { return is_whole_; }

  // The dictionary's text with some entries replaced, added or, with an empty value, left out. All others
  // stay as they are written.
  std::string with(const std::vector<PdfEntry>& changes) const;

 private:
  std::vector<PdfEntry> entries_;
  bool is_whole_ = true;
};

// A text string for a new object: plain where ASCII suffices, else UTF-16. Nothing in `utf8` can end the
// string.
std::string pdf_text_string(std::string_view utf8);

std::string pdf_reference_to(std::uint32_t number);  // "12 0 R", for objects of generation 0

}  // namespace vezuz_izev
