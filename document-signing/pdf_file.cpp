#include "document-signing/pdf_file.hpp"

#include <algorithm>
#include <set>

#include "document-signing/pdf_filters.hpp"
#include "foundation/wanted_work.hpp"

namespace vezuz_izev {
namespace {

// Readers look for the header, and expect the end, within this distance of the file's ends.
constexpr std::size_t EDGE = 1024;

// The largest object number that the format's readers promise to accept.
constexpr std::int64_t MAX_OBJECT_NUMBER = 8'388'607;

// Beside the bytes, so that one tiny page cannot be listed millions of times.
constexpr std::size_t PRICE_OF_A_LOOK = 16;

// What a location can hold. Documents are smaller.
constexpr std::uint64_t BEYOND_ALL_FILES = (std::uint64_t(1) << 40) - 1;
constexpr std::uint64_t BEYOND_ALL_STREAMS = (std::uint64_t(1) << 22) - 1;

constexpr int MAX_REFERENCE_CHAIN = 16;

std::optional<std::uint64_t> last_startxref(std::string_view text) {
  const std::size_t found = text.rfind("startxref");
  if (found == text.npos) return std::nullopt;
  std::string_view rest = text.substr(found);
  // Padding and mail footers are passed over; objects there are a later version that was cut off.
  if (rest.size() > EDGE && rest.contains(" obj")) return std::nullopt;
  take_pdf_token(rest);
  return pdf_integer(take_pdf_token(rest));
}

std::uint64_t big_endian(std::string_view octets) {
  std::uint64_t number = 0;
  for (const char octet : octets) number = number << 8 | static_cast<unsigned char>(octet);
  return number;
}

std::string_view first_of_array(std::string_view value) {
  if (!value.starts_with('[')) return value;
  std::string_view items = pdf_array_items(value);
  return take_pdf_value(items);
}

}  // namespace

Result<PdfFile> PdfFile::open(std::string_view text) {
  const std::size_t header = text.substr(0, EDGE).find("%PDF-");
  if (header == text.npos) return failure("invalid_pdf", "selected file is not a PDF document");

  const auto newest_section = last_startxref(text);
  if (!newest_section) return failure("invalid_pdf", "PDF is damaged or incomplete: its end is missing");
  PdfFile file(text, header, *newest_section);
  bool is_readable = file.read_sections();
  // Offsets should count from the header, but some producers count what they put before it.
  if (header > 0 && (!is_readable || file.dictionary(file.trailer_["/Root"]).empty())) {
    file = PdfFile(text, 0, *newest_section);
    is_readable = file.read_sections();
  }
  if (!is_readable) return failure("invalid_pdf", "PDF is damaged: its cross-reference table is unreadable");

  const std::string_view encryption = file.trailer_["/Encrypt"];
  if (!file.dictionary(encryption).empty() || file.is_lost(encryption))
    return failure("invalid_pdf", "PDF is encrypted and cannot be signed");
  return file;
}

// Numbers below /Size may be referred to although no section lists them.
std::uint32_t PdfFile::next_number() const {
  return static_cast<std::uint32_t>(std::max(std::ssize(locations_), declared_size_));
}

bool PdfFile::spend(std::size_t bytes) {
  end_if_unwanted();
  const bool enough = bytes < allowance_;
  allowance_ = enough ? allowance_ - bytes : 0;
  return enough;
}

// What has no end was looked at to the end of the text.
std::string_view PdfFile::paid_for(std::string_view (*take)(std::string_view&), std::string_view& rest) {
  if (is_exhausted()) return {};
  const std::size_t before = rest.size();
  const std::string_view taken = take(rest);
  const bool has_no_end = taken.empty() && rest.substr(0, 1).find_first_of("(<[") == 0;
  return spend(PRICE_OF_A_LOOK + (has_no_end ? before : before - rest.size())) ? taken : std::string_view();
}

bool PdfFile::read_sections() {
  std::set<std::int64_t> seen;
  for (std::int64_t offset = static_cast<std::int64_t>(newest_section_); offset > 0;) {
    if (!seen.insert(offset).second) return false;
    const auto trailer = read_section(static_cast<std::uint64_t>(offset));
    if (!trailer) return false;
    if (seen.size() == 1) trailer_ = *trailer;
    if (const auto size = pdf_integer((*trailer)["/Size"]); size && *size <= MAX_OBJECT_NUMBER)
      declared_size_ = std::max(declared_size_, *size);
    offset = pdf_integer((*trailer)["/Prev"]).value_or(0);
  }
  return !trailer_.empty();
}

std::optional<PdfDictionary> PdfFile::read_section(std::uint64_t offset) {
  if (offset >= text_.size() - header_) return std::nullopt;
  std::string_view rest = text_.substr(header_ + offset);
  if (paid_for(take_pdf_token, rest) == "xref") return read_table(rest);
  if (offset == newest_section_) uses_stream_ = true;
  return read_stream_section(offset);
}

std::optional<PdfDictionary> PdfFile::read_table(std::string_view rest) {
  const std::size_t start = rest.size();
  std::vector<std::int64_t> freed;
  while (true) {
    const std::string_view word = take_pdf_token(rest);
    if (word == "trailer") break;
    const auto first = pdf_integer(word);
    const auto count = pdf_integer(take_pdf_token(rest));
    if (!first || !count) return std::nullopt;
    for (std::int64_t number = *first, end = *first + std::min(*count, MAX_OBJECT_NUMBER); number < end;
         ++number) {
      const auto offset = pdf_integer(take_pdf_token(rest));
      const auto generation = pdf_integer(take_pdf_token(rest));
      const std::string_view kind = take_pdf_token(rest);
      if (!offset || !generation || (kind != "n" && kind != "f")) return std::nullopt;
      if (kind == "f")
        freed.push_back(number);
      else if (!add_location(number, Where::in_file, static_cast<std::uint64_t>(*offset)))
        return std::nullopt;
    }
  }
  const PdfDictionary trailer(take_pdf_value(rest));
  if (trailer.empty() || !spend(start - rest.size())) return std::nullopt;

  // Older readers take the objects of this extra stream for free ones, so it goes before the table's free
  // entries.
  if (const auto extra = pdf_integer(trailer["/XRefStm"]);
      extra && !read_stream_section(static_cast<std::uint64_t>(*extra)))
    return std::nullopt;
  for (const std::int64_t number : freed)
    if (!add_location(number, Where::nowhere, 0)) return std::nullopt;
  return trailer;
}

std::optional<PdfDictionary> PdfFile::read_stream_section(std::uint64_t offset) {
  const PdfObject object = object_at(offset);
  const PdfDictionary dictionary(object.value);
  const auto entries = is_pdf_name(dictionary["/Type"], "/XRef") ? decoded_stream(object) : std::nullopt;
  if (!entries) return std::nullopt;

  std::size_t widths[3];
  std::string_view width_items = pdf_array_items(dictionary["/W"]);
  for (std::size_t& width : widths) {
    const auto item = pdf_integer(take_pdf_value(width_items));
    if (!item || *item < 0 || *item > 8) return std::nullopt;
    width = static_cast<std::size_t>(*item);
  }
  if (widths[1] == 0) return std::nullopt;

  std::string_view rest = *entries;
  const std::string whole = "0 " + std::string(dictionary["/Size"]);
  std::string_view ranges = dictionary["/Index"].empty() ? whole : pdf_array_items(dictionary["/Index"]);
  while (true) {
    const std::string_view first_item = take_pdf_value(ranges);
    if (first_item.empty()) return dictionary;
    const auto first = pdf_integer(first_item);
    const auto count = pdf_integer(take_pdf_value(ranges));
    if (!first || !count) return std::nullopt;
    for (std::int64_t number = *first, end = *first + std::min(*count, MAX_OBJECT_NUMBER); number < end;
         ++number) {
      if (rest.size() < widths[0] + widths[1] + widths[2]) return std::nullopt;
      const std::uint64_t kind = widths[0] == 0 ? 1 : big_endian(rest.substr(0, widths[0]));
      const std::uint64_t position = big_endian(rest.substr(widths[0], widths[1]));
      const std::uint64_t index = big_endian(rest.substr(widths[0] + widths[1], widths[2]));
      rest.remove_prefix(widths[0] + widths[1] + widths[2]);
      const Where where = kind == 1 ? Where::in_file : kind == 2 ? Where::in_stream : Where::nowhere;
      if (!add_location(number, where, position, index)) return std::nullopt;
    }
  }
}

bool PdfFile::add_location(std::int64_t number, Where where, std::uint64_t position, std::uint64_t index) {
  if (number < 0 || number > MAX_OBJECT_NUMBER) return false;
  const auto place = static_cast<std::size_t>(number);
  if (place >= locations_.size()) locations_.resize(place + 1);
  // Newer sections are read first, and theirs is the word that counts.
  Location& location = locations_[place];
  if (location.where != Where::unknown) return true;
  location.where = where;
  location.position = std::min(position, BEYOND_ALL_FILES);
  location.index = std::min(index, BEYOND_ALL_STREAMS);
  return true;
}

PdfFile::Location PdfFile::location(std::uint32_t number) const {
  return number < locations_.size() ? locations_[number] : Location();
}

PdfObject PdfFile::object(std::uint32_t number) {
  const Location place = location(number);
  if (place.where == Where::in_stream) return {.number = number, .value = object_in_stream(place, number)};
  const PdfObject object = place.where == Where::in_file ? object_at(place.position) : PdfObject();
  return object.number == number ? object : PdfObject();
}

PdfObject PdfFile::object_at(std::uint64_t offset) {
  if (offset >= text_.size() - header_) return {};
  std::string_view rest = text_.substr(header_ + offset);
  const auto number = pdf_integer(paid_for(take_pdf_token, rest));
  const auto generation = pdf_integer(paid_for(take_pdf_token, rest));
  if (!number || !generation || paid_for(take_pdf_token, rest) != "obj") return {};
  PdfObject object{static_cast<std::uint32_t>(*number),
                   static_cast<std::uint32_t>(*generation),
                   paid_for(take_pdf_value, rest),
                   {}};
  if (paid_for(take_pdf_token, rest) == "stream") {
    if (rest.starts_with('\r')) rest.remove_prefix(1);
    if (rest.starts_with('\n')) rest.remove_prefix(1);
    object.stream = rest;
  }
  return object;
}

std::string_view PdfFile::object_in_stream(const Location& location, std::uint32_t number) {
  const auto [entry, is_new] = object_streams_.try_emplace(location.position);
  if (is_new) entry->second = read_object_stream(location.position);
  if (!entry->second) return {};
  const auto& [text, members] = *entry->second;
  // Some writers give the index 16 bits, and pack more objects than that can count.
  std::size_t index = location.index;
  while (index < members.size() && members[index].number != number) index += 1 << 16;
  if (index >= members.size()) return {};
  std::string_view rest = std::string_view(text).substr(members[index].offset);
  return paid_for(take_pdf_value, rest);
}

std::optional<PdfFile::ObjectStream> PdfFile::read_object_stream(std::uint64_t number) {
  // A stream inside a stream would send us in circles.
  if (number >= locations_.size() || locations_[number].where != Where::in_file) return std::nullopt;
  const PdfObject object = this->object(static_cast<std::uint32_t>(number));
  const PdfDictionary dictionary(object.value);
  const auto count = pdf_integer(dictionary["/N"]), first = pdf_integer(dictionary["/First"]);
  auto text = decoded_stream(object);
  if (!text || !count || !first) return std::nullopt;

  ObjectStream stream{std::move(*text), {}};
  std::string_view rest = stream.text;
  for (std::int64_t i = 0; i < *count; ++i) {
    const auto member = pdf_integer(take_pdf_token(rest)), offset = pdf_integer(take_pdf_token(rest));
    if (!member || !offset || !spend(PRICE_OF_A_LOOK)) return std::nullopt;
    const std::int64_t position = std::clamp<std::int64_t>(*first + *offset, 0, std::ssize(stream.text));
    stream.members.push_back({static_cast<std::uint32_t>(*member), static_cast<std::uint32_t>(position)});
  }
  return stream;
}

std::string_view PdfFile::resolve(std::string_view value) {
  for (int i = 0; i < MAX_REFERENCE_CHAIN; ++i) {
    const auto number = pdf_reference(value);
    // An object without a value ends at once.
    if (!number) return value == "null" || value == "endobj" ? std::string_view() : value;
    value = object(*number).value;
  }
  return {};
}

bool PdfFile::is_lost(std::string_view value) {
  for (int i = 0; i < MAX_REFERENCE_CHAIN; ++i) {
    const auto number = pdf_reference(value);
    if (!number) return false;
    take_pdf_token(value);
    const auto generation = pdf_integer(take_pdf_token(value));
    const PdfObject object = this->object(*number);
    if (object.value.empty() || object.generation != generation) {
      const Where where = location(*number).where;
      return where == Where::in_file || where == Where::in_stream;
    }
    value = object.value;
  }
  return true;
}

std::optional<std::string_view> PdfFile::stream_data(const PdfObject& object) {
  const auto length = pdf_integer(resolve(PdfDictionary(object.value)["/Length"]));
  if (!length || *length < 0 || static_cast<std::size_t>(*length) > object.stream.size()) return std::nullopt;
  return object.stream.substr(0, static_cast<std::size_t>(*length));
}

// Cross-reference and object streams are stored plain or with FlateDecode.
std::optional<std::string> PdfFile::decoded_stream(const PdfObject& object) {
  const auto data = stream_data(object);
  if (!data || !spend(data->size())) return std::nullopt;
  const PdfDictionary dictionary(object.value);
  if (dictionary["/Filter"].empty()) return std::string(*data);
  if (!is_pdf_name(first_of_array(dictionary["/Filter"]), "/FlateDecode")) return std::nullopt;
  auto text = inflate_zlib(*data, allowance_);
  if (!text) return std::nullopt;

  const PdfDictionary parameters(first_of_array(dictionary["/DecodeParms"]));
  if (pdf_integer(parameters["/Predictor"]).value_or(1) == 1) return text;
  const auto columns = pdf_integer(parameters["/Columns"]).value_or(1);
  if (columns < 1 || !undo_png_filters(*text, static_cast<std::size_t>(columns), 1)) return std::nullopt;
  return text;
}

}  // namespace vezuz_izev
