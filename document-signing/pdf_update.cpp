#include "document-signing/pdf_update.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev {
namespace {

// The document keeps the first half of its identifier for life; the second half names this version.
std::string new_identifier(std::string_view old) {
  std::string_view items = pdf_array_items(old);
  const std::string_view for_life = take_pdf_value(items);
  if (for_life.empty()) return {};
  std::uint8_t version[16];
  random_bytes(version);
  return fmt::format("[{}<{}>]", for_life, hex_upper(version));
}

void append_big_endian(std::string& target, std::uint64_t number, int octets) {
  while (octets-- > 0) target += static_cast<char>(number >> (8 * octets));
}

}  // namespace

PdfUpdate::PdfUpdate(PdfFile& file, std::size_t document_size)
    : file_(file), document_size_(document_size), next_number_(file.next_number()) {}

std::size_t PdfUpdate::write(std::uint32_t number, std::string_view text, std::uint32_t generation) {
  written_.push_back({number, generation, end() - file_.header_offset()});
  fmt::format_to(std::back_inserter(text_), "{} {} obj\n", number, generation);
  const std::size_t start = end();
  text_ += text;
  text_ += "\nendobj\n";
  return start;
}

std::uint32_t PdfUpdate::add(std::string_view text) {
  const std::uint32_t number = new_number();
  write(number, text);
  return number;
}

std::string PdfUpdate::changed(const PdfDictionary& dictionary, const std::vector<PdfEntry>& changes) {
  const auto loses = [&](const PdfEntry& change) {
    const auto times = std::ranges::count_if(
        dictionary.entries(), [&](const PdfEntry& entry) { return is_pdf_name(entry.key, change.key); });
    return times > 1 || file_.is_lost(dictionary[change.key]);
  };
  would_lose_entries_ |= !dictionary.is_whole() || std::ranges::any_of(changes, loses);
  return dictionary.with(changes);
}

std::string PdfUpdate::extended(std::string_view array, std::uint32_t item) {
  const std::string_view old = file_.resolve(array);
  would_lose_entries_ |= !old.empty() && !old.starts_with('[');
  return '[' + std::string(pdf_array_items(old)) + ' ' + pdf_reference_to(item) + ']';
}

PdfUpdate::Ranges PdfUpdate::ranges() {
  std::ranges::sort(written_, {}, &Written::number);
  Ranges ranges;
  for (const Written& object : written_) {
    if (ranges.empty() || ranges.back().back().number + 1 != object.number) ranges.emplace_back();
    ranges.back().push_back(object);
  }
  return ranges;
}

std::string PdfUpdate::continued_trailer(std::vector<PdfEntry> changes) {
  const std::string size = std::to_string(next_number_);
  const std::string previous = std::to_string(file_.newest_section());
  const std::string identifier = new_identifier(file_.resolve(file_.trailer()["/ID"]));
  changes.insert(changes.end(), {{"/Size", size}, {"/Prev", previous}, {"/ID", identifier}});
  return changed(file_.trailer(), changes);
}

void PdfUpdate::write_table() {
  text_ += "xref\n";
  for (const auto& range : ranges()) {
    fmt::format_to(std::back_inserter(text_), "{} {}\n", range.front().number, range.size());
    for (const Written& object : range)
      fmt::format_to(std::back_inserter(text_), "{:010} {:05} n \n", object.offset, object.generation);
  }
  text_ += "trailer\n" + continued_trailer({{"/XRefStm", ""}}) + '\n';
}

void PdfUpdate::write_stream_section() {
  const std::uint32_t number = new_number();
  written_.push_back({number, 0, end() - file_.header_offset()});
  std::string index, entries;
  for (const auto& range : ranges()) {
    fmt::format_to(std::back_inserter(index), "{} {} ", range.front().number, range.size());
    for (const Written& object : range) {
      append_big_endian(entries, 1, 1);  // an object in the file
      append_big_endian(entries, object.offset, 8);
      append_big_endian(entries, object.generation, 2);
    }
  }
  const std::string dictionary = continued_trailer({{"/Index", '[' + index + ']'},
                                                    {"/W", "[1 8 2]"},
                                                    {"/Length", std::to_string(entries.size())},
                                                    {"/Filter", ""},
                                                    {"/DecodeParms", ""}});
  fmt::format_to(std::back_inserter(text_), "{} 0 obj\n{}stream\n{}\nendstream\nendobj\n", number, dictionary,
                 entries);
}

Result<std::string> PdfUpdate::finish() {
  const std::size_t section = end() - file_.header_offset();
  if (file_.uses_cross_reference_stream())
    write_stream_section();
  else
    write_table();
  fmt::format_to(std::back_inserter(text_), "startxref\n{}\n%%EOF\n", section);
  if (file_.is_exhausted()) return failure("invalid_pdf", "PDF is too complex to be signed");
  if (would_lose_entries_)
    return failure("invalid_pdf", "PDF is damaged: a dictionary that signing changes is unreadable");
  return std::move(text_);
}

std::string pdf_stream(std::string_view dictionary, std::string_view data) {
  const std::string length = std::to_string(data.size());
  return fmt::format("{}stream\n{}\nendstream", PdfDictionary(dictionary).with({{"/Length", length}}), data);
}

}  // namespace vezuz_izev
