#include "foundation/xml_parser.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "foundation/text.hpp"
#include "foundation/wanted_work.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t MAX_DEPTH = 1000;
// Attributes are ordered by their namespace names, so a long one would be paid for again in every tag.
constexpr std::size_t MAX_NAMESPACE_NAME = 2048;
// Markup takes up to twenty times its size to keep, and is kept for as long as its element is open.
constexpr std::size_t MAX_OPEN_TAG_BYTES = 4 << 20;
constexpr std::size_t MAX_OPEN_DECLARATION_BYTES = 128 << 10;
// Expat takes a block for each different name of an element or attribute, and keeps it to the end.
constexpr std::size_t MAX_BLOCKS = 100'000;
constexpr std::size_t PIECE = 64 * 1024;
constexpr std::string_view WHITE_SPACE = " \t\r\n\uFEFF";  // a byte order mark may stand in front

using Kind = XmlFault::Kind;
using Place = XmlFault::Place;

struct Section {
  std::string_view front;
  std::string_view back;
  Place place;
};

constexpr Section SECTIONS[] = {
    {"<!--", "-->", Place::elsewhere}, {"<![CDATA[", "]]>", Place::cdata}, {"<?", "?>", Place::instruction}};

// Takes the tag off the front of `text`. When the text ends inside the tag: in which part of it.
std::optional<Place> skip_tag(std::string_view& text) {
  std::size_t at = text.find_first_of(" \t\r\n>");
  if (at == text.npos) return Place::element_name;
  for (;;) {
    const std::size_t mark = text.find_first_of("\"'>", at);
    if (mark == text.npos) return text.starts_with("</") ? Place::element_name : Place::attribute_name;
    if (text[mark] == '>') {
      text.remove_prefix(mark + 1);
      return std::nullopt;
    }
    const std::string_view name = trim(text.substr(at, mark - at - 1));
    at = text.find(text[mark], mark + 1);
    if (at++ == text.npos)
      return name == "xmlns" || name.starts_with("xmlns:") ? Place::namespace_value : Place::attribute_value;
  }
}

// Where a text ends that is well-formed as far as it goes.
Place place_at_end(std::string_view text, bool is_inside_root) {
  for (std::size_t at = text.find('<'); at != text.npos; at = text.find('<')) {
    text.remove_prefix(at);
    const auto* section =
        std::ranges::find_if(SECTIONS, [&](const Section& it) { return text.starts_with(it.front); });
    if (section == std::end(SECTIONS)) {
      if (const auto place = skip_tag(text)) return *place;
      continue;
    }
    const std::size_t back = text.find(section->back, section->front.size());
    if (back == text.npos) return section->place;
    text.remove_prefix(back + section->back.size());
  }
  return is_inside_root ? Place::text : Place::elsewhere;
}

bool ends_in_character_reference(std::string_view text) {
  const std::size_t mark = text.find_last_of("&;");
  return mark != text.npos && text.substr(mark).starts_with("&#");
}

// Expat guesses UTF-16 from the first two bytes, whatever encoding it was told.
bool looks_like_utf16(std::string_view text) {
  return text.substr(0, 2).contains('\0') || text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF");
}

// Of the parser that runs on this thread: Expat tells its allocator nothing about who asks.
thread_local std::size_t* blocks_taken = nullptr;

void* take_block(std::size_t size) {
  return blocks_taken && ++*blocks_taken > MAX_BLOCKS ? nullptr : std::malloc(size);
}

constexpr XML_Memory_Handling_Suite COUNTED_MEMORY{take_block, std::realloc, std::free};

}  // namespace

XmlParser::XmlParser(std::string_view text)
    : text_(text),
      expat_(XML_ParserCreate_MM("UTF-8", &COUNTED_MEMORY, nullptr), &XML_ParserFree),
      piece_(PIECE) {
  if (!expat_) throw std::bad_alloc();
  if (looks_like_utf16(text)) fault = {Kind::not_utf8, "text is not UTF-8 at line 1 column 1"};
  XML_SetUserData(expat(), this);
  XML_SetElementHandler(
      expat(),
      [](void* self, const char* name, const char** attributes) {
        auto& parser = *static_cast<XmlParser*>(self);
        parser.has_root_ = true;
        parser.open_element(attributes);
        if (!parser.fault) parser.on_start(name, attributes);
      },
      [](void* self, const char* name) {
        auto& parser = *static_cast<XmlParser*>(self);
        if (parser.fault) return;
        parser.on_end(name);
        parser.open_.pop_back();
      });
  XML_SetStartDoctypeDeclHandler(expat(), [](void* self, const char*, const char*, const char*, int) {
    static_cast<XmlParser*>(self)->stop(Kind::doctype, Place::elsewhere,
                                        "document type declaration is not allowed");
  });
}

bool XmlParser::advance() {
  if (is_done_ || has_ended_early_ || fault) return false;
  end_if_unwanted();
  const std::size_t size = std::min(piece_, text_.size() - fed_);
  is_done_ = fed_ + size == text_.size();
  const auto before = XML_GetCurrentByteIndex(expat());
  blocks_taken = &blocks_;
  const auto status = XML_Parse(expat(), text_.data() + fed_, static_cast<int>(size), is_done_);
  blocks_taken = nullptr;
  if (status != XML_STATUS_OK && !has_ended_early_ && !fault) note_error(XML_GetErrorCode(expat()));
  // Expat reads an unfinished tag or comment again from its start: growing pieces keep that from taking
  // quadratic time.
  const bool has_moved = XML_GetCurrentByteIndex(expat()) != before;
  piece_ = has_moved ? PIECE : piece_ * 2;
  fed_ += size;
  if (piece_ >= MAX_OPEN_TAG_BYTES && !is_done_ && !has_ended_early_ && !fault)
    stop(Kind::malformed, Place::elsewhere, "markup is too long");
  return true;
}

void XmlParser::stop(Kind kind, Place place, std::string_view message) {
  const auto line = XML_GetCurrentLineNumber(expat());
  const auto column = XML_GetCurrentColumnNumber(expat()) + 1;
  fault = {kind, fmt::format("{} at line {} column {}", message, line, column), offset(), place};
  XML_StopParser(expat(), XML_FALSE);
}

void XmlParser::end_early() {
  has_ended_early_ = true;
  XML_StopParser(expat(), XML_FALSE);
}

void XmlParser::open_element(Attributes attributes) {
  OpenBytes& bytes = open_.emplace_back(open_.empty() ? OpenBytes() : open_.back());
  bytes.tags += source().size();
  if (depth() > MAX_DEPTH)
    stop(Kind::too_deep, Place::element_name, fmt::format("more than {} elements are open", MAX_DEPTH));
  else if (bytes.tags > MAX_OPEN_TAG_BYTES)
    stop(Kind::malformed, Place::elsewhere, "markup is too long");

  for (auto pair = attributes; *pair && !fault; pair += 2) {
    if (std::strncmp(pair[0], "xmlns", 5) != 0 || (pair[0][5] != ':' && pair[0][5] != '\0')) continue;
    bytes.declarations += std::strlen(pair[0]) + std::strlen(pair[1]);
    if (std::string_view(pair[0]) == "xmlns:")
      stop(Kind::bad_attribute, Place::attribute_name, "namespace declaration without a prefix");
    else if (std::strlen(pair[1]) > MAX_NAMESPACE_NAME)
      stop(Kind::bad_attribute, Place::namespace_value, "namespace name is too long");
    else if (bytes.declarations > MAX_OPEN_DECLARATION_BYTES)
      stop(Kind::malformed, Place::elsewhere, "too many namespace declarations");
  }
}

std::size_t XmlParser::offset() const {
  return std::min(static_cast<std::size_t>(XML_GetCurrentByteIndex(expat())), text_.size());
}

std::string_view XmlParser::source() const {
  return text_.substr(offset(), static_cast<std::size_t>(XML_GetCurrentByteCount(expat())));
}

void XmlParser::note_error(XML_Error error) {
  if (blocks_ > MAX_BLOCKS) return stop(Kind::malformed, Place::elsewhere, "too many different names");
  if (error == XML_ERROR_NO_MEMORY) throw std::bad_alloc();
  // For an unknown entity in an attribute Expat points at the tag.
  const bool is_in_value = error == XML_ERROR_UNDEFINED_ENTITY && text_.substr(offset()).starts_with('<');
  const Place place =
      is_in_value ? Place::attribute_value : place_at_end(text_.substr(0, offset()), depth() > 0);
  const Kind kind = kind_of(error, place);
  stop(kind, place, kind == Kind::not_utf8 ? "text is not UTF-8" : XML_ErrorString(error));
}

Kind XmlParser::kind_of(XML_Error error, Place place) const {
  if (error == XML_ERROR_NO_ELEMENTS) return Kind::unfinished;
  if (error == XML_ERROR_UNDEFINED_ENTITY) return Kind::unknown_entity;
  if (error == XML_ERROR_BAD_CHAR_REF) return Kind::bad_character_reference;
  if (error == XML_ERROR_DUPLICATE_ATTRIBUTE) return Kind::bad_attribute;
  if (error == XML_ERROR_PARTIAL_CHAR) return Kind::not_utf8;
  if (error != XML_ERROR_JUNK_AFTER_DOC_ELEMENT && error != XML_ERROR_SYNTAX &&
      error != XML_ERROR_INVALID_TOKEN)
    return Kind::malformed;

  std::size_t at = offset();
  if (at < text_.size() && !next_character(text_, at)) return Kind::not_utf8;
  const bool is_in_value = place == Place::attribute_value || place == Place::namespace_value;
  if ((is_in_value || place == Place::text) && ends_in_character_reference(text_.substr(0, offset())))
    return Kind::bad_character_reference;
  return is_in_value || place == Place::attribute_name ? Kind::bad_attribute : kind_outside_root(offset());
}

// What Expat calls junk or a syntax error outside the root; `malformed` when the place is not outside.
Kind XmlParser::kind_outside_root(std::size_t offset) const {
  const auto before = text_.substr(0, offset), rest = text_.substr(offset);
  const std::size_t markup_end = before.rfind('>') + 1;  // npos + 1 is 0
  const auto since_markup = before.substr(markup_end);
  if (depth() > 0 || since_markup.contains('<')) return Kind::malformed;
  if (rest.starts_with("<![CDATA[")) return Kind::cdata_outside_root;
  const bool has_text = since_markup.find_first_not_of(WHITE_SPACE) != since_markup.npos;
  if (has_text || !rest.starts_with('<')) return Kind::text_outside_root;
  return has_root_ && !rest.starts_with("</") ? Kind::second_root : Kind::malformed;
}

}  // namespace vezuz_izev
