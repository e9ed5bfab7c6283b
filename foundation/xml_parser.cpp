#include "foundation/xml_parser.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <new>

namespace vezuz_izev {
namespace {

constexpr std::size_t MAX_DEPTH = 1000;
constexpr std::size_t PIECE = 64 * 1024;
constexpr std::size_t MAX_PIECE = std::size_t{1} << 30;
constexpr std::string_view WHITE_SPACE = " \t\r\n\uFEFF";  // a byte order mark may stand in front

}  // namespace

XmlParser::XmlParser(std::string_view text)
    : text_(text), expat_(XML_ParserCreate("UTF-8"), &XML_ParserFree), piece_(PIECE) {
  if (!expat_) throw std::bad_alloc();
  XML_SetUserData(expat(), this);
  XML_SetElementHandler(
      expat(),
      [](void* self, const char* name, const char** attributes) {
        auto& parser = *static_cast<XmlParser*>(self);
        parser.has_root_ = true;
        if (++parser.depth_ > MAX_DEPTH)
          return parser.stop(XmlFault::Kind::too_deep,
                             fmt::format("more than {} elements are open", MAX_DEPTH));
        parser.on_start(name, attributes);
      },
      [](void* self, const char* name) {
        auto& parser = *static_cast<XmlParser*>(self);
        if (parser.fault) return;
        parser.on_end(name);
        --parser.depth_;
      });
  XML_SetStartDoctypeDeclHandler(expat(), [](void* self, const char*, const char*, const char*, int) {
    static_cast<XmlParser*>(self)->stop(XmlFault::Kind::doctype, "document type declaration is not allowed");
  });
}

bool XmlParser::advance() {
  if (is_done_ || fault) return false;
  const std::size_t size = std::min(piece_, text_.size() - fed_);
  is_done_ = fed_ + size == text_.size();
  const auto before = XML_GetCurrentByteIndex(expat());
  const auto status = XML_Parse(expat(), text_.data() + fed_, static_cast<int>(size), is_done_);
  if (status != XML_STATUS_OK && !fault) note_error(XML_GetErrorCode(expat()));
  // Expat reads an unfinished tag or comment again from its start: growing pieces keep that from taking
  // quadratic time.
  const bool has_moved = XML_GetCurrentByteIndex(expat()) != before;
  piece_ = has_moved ? PIECE : std::min(piece_ * 2, MAX_PIECE);
  fed_ += size;
  return true;
}

void XmlParser::stop(XmlFault::Kind kind, std::string_view message) {
  const auto line = XML_GetCurrentLineNumber(expat());
  const auto column = XML_GetCurrentColumnNumber(expat()) + 1;
  fault = {kind, fmt::format("{} at line {} column {}", message, line, column), offset()};
  XML_StopParser(expat(), XML_FALSE);
}

std::size_t XmlParser::offset() const {
  return static_cast<std::size_t>(XML_GetCurrentByteIndex(expat()));
}

std::string_view XmlParser::source() const {
  return text_.substr(offset(), static_cast<std::size_t>(XML_GetCurrentByteCount(expat())));
}

void XmlParser::note_error(XML_Error error) {
  XmlFault::Kind kind = XmlFault::Kind::malformed;
  if (error == XML_ERROR_NO_MEMORY) throw std::bad_alloc();
  if (error == XML_ERROR_NO_ELEMENTS) kind = XmlFault::Kind::unfinished;
  if (error == XML_ERROR_UNDEFINED_ENTITY) kind = XmlFault::Kind::unknown_entity;
  if (error == XML_ERROR_JUNK_AFTER_DOC_ELEMENT || error == XML_ERROR_SYNTAX ||
      error == XML_ERROR_INVALID_TOKEN)
    kind = kind_outside_root(offset());
  stop(kind, XML_ErrorString(error));
}

// What Expat calls junk or a syntax error outside the root; `malformed` when the place is not outside.
XmlFault::Kind XmlParser::kind_outside_root(std::size_t offset) const {
  const auto before = text_.substr(0, offset), rest = text_.substr(offset);
  const std::size_t markup_end = before.rfind('>') + 1;  // npos + 1 is 0
  const auto since_markup = before.substr(markup_end);
  if (depth_ > 0 || since_markup.contains('<')) return XmlFault::Kind::malformed;
  if (rest.starts_with("<![CDATA[")) return XmlFault::Kind::cdata_outside_root;
  const bool has_text = since_markup.find_first_not_of(WHITE_SPACE) != since_markup.npos;
  if (has_text || !rest.starts_with('<')) return XmlFault::Kind::text_outside_root;
  return has_root_ && !rest.starts_with("</") ? XmlFault::Kind::second_root : XmlFault::Kind::malformed;
}

}  // namespace vezuz_izev
