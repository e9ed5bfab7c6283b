#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/result.hpp"

// XML 1.0 in UTF-8, whatever encoding a declaration names. Document types are refused, so the only entities
// are the five predefined ones. At most 1,000 elements may be open, and a namespace name has at most 2,048
// bytes.
namespace vezuz_izev {

struct XmlFault {
  enum class Kind {
    malformed,
    not_utf8,
    other_encoding,  // named by a declaration; only a copy for signing minds it
    doctype,         // a document type declaration
    unknown_entity,  // a reference to anything but the predefined entities
    bad_character_reference,
    bad_attribute,      // malformed or repeated
    undeclared_prefix,  // the reader lets it pass; the canonical form minds it on attributes
    too_deep,
    unfinished,  // no element at all, or the text ends inside one
    second_root,
    text_outside_root,
    cdata_outside_root,
  };

  enum class Place {
    elsewhere,  // outside the root, or in a comment
    element_name,
    attribute_name,  // or between attributes
    attribute_value,
    namespace_value,  // of xmlns or xmlns:p
    text,
    cdata,
    instruction,
  };

  Kind kind = Kind::malformed;
  std::string message;     // "mismatched tag at line 3 column 14"
  std::size_t offset = 0;  // where in the text, in bytes
  Place place = Place::elsewhere;
};

template <class T>
using XmlResult = std::expected<T, XmlFault>;

struct XmlAttribute {
  std::string_view name;
  std::string_view source;  // the value as it is written, without its quotes

  std::string value() const;  // references resolved, white space as XML reads it
};

struct XmlEvent {
  enum class Kind {
    start_tag,
    end_tag,
    empty_tag,  // <a/>; no end tag follows
    text,       // as long as possible, without references
    reference,  // &amp; or &#65;
    cdata,
    comment,
    instruction,  // <?target data?>
    declaration,  // <?xml ...?>
  };

  Kind kind;
  std::string_view source;  // byte for byte; all events make up the text, but for a byte order mark
  std::string_view name;    // of a tag, with its prefix
  std::size_t offset = 0;   // where `source` stands in the text

  bool opens_element() const { return kind == Kind::start_tag || kind == Kind::empty_tag; }

  // What stands between the delimiters: `a b="1" ` of `<a b="1" />`, `lt` of `&lt;`.
  std::string_view content() const;
  std::string text() const;  // what text, a reference or CDATA stands for, line ends as LF
  std::vector<XmlAttribute> attributes() const;
};

// The namespace declarations in force: prefix to URI, the default namespace under the empty prefix.
class XmlNamespaces {
 public:
  void open();  // an element begins; what is declared until its `close` ends there
  void declare(std::string_view prefix, std::string_view uri);
  void close();

  // Nothing where the prefix is not declared. "xml" always is.
  std::optional<std::string_view> find(std::string_view prefix) const;
  const std::map<std::string, std::string, std::less<>>& all() const { return current_; }

 private:
  struct Replaced {
    std::string prefix;
    std::optional<std::string> uri;
  };

  std::map<std::string, std::string, std::less<>> current_;
  std::vector<Replaced> replaced_;
  std::vector<std::size_t> opened_;
};

// Reads a text event by event, each with its exact place in the source:
//
//   XmlReader reader(text);
//   while (auto event = reader.next()) ...
//   if (reader.fault()) ...
//
// The text must outlive the reader and its events.
class XmlReader {
 public:
  explicit XmlReader(std::string_view text);
  XmlReader(XmlReader&&) noexcept;
  ~XmlReader();

  // Nothing at the end of the text and at the first fault.
  std::optional<XmlEvent> next();
  const std::optional<XmlFault>& fault() const;

  // Of the event that `next` gave last. The element of a tag is on the path, and its own declarations are in
  // force, also at its end tag.
  const std::vector<std::string_view>& path() const;  // names with their prefixes, outermost first
  const XmlNamespaces& namespaces() const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

std::string_view xml_prefix(std::string_view name);      // "ds" of "ds:Signature", else empty
std::string_view xml_local_name(std::string_view name);  // behind the last colon

// Replaces those of the five characters & < > " ' that `characters` names by their predefined entities.
std::string escape_xml(std::string_view text, std::string_view characters = "&<>\"'");

enum class XmlComments { dropped, kept };

// An element that was cut out of its document has lost its ancestors' declarations. Where they are passed, an
// attribute with such a prefix is ordered by its whole name among those without a namespace.
enum class UndeclaredPrefixes { refused, passed };

// Canonical XML 1.0 of a whole document.
XmlResult<std::string> canonical_xml(std::string_view document, XmlComments comments = XmlComments::dropped,
                                     UndeclaredPrefixes prefixes = UndeclaredPrefixes::refused);

// Canonical XML 1.0 of the element whose start tag begins at `offset`, where it stands: with the namespaces
// and xml: attributes that it inherits. This is what a signature's reference to an element, and its
// SignedInfo, are digested by. What follows the element is not read.
XmlResult<std::string> canonical_xml_element(std::string_view document, std::size_t offset,
                                             XmlComments comments = XmlComments::dropped);

// Either of the two without comments, piece by piece. `sink` must not throw.
XmlResult<void> write_canonical_xml(std::string_view document, std::optional<std::size_t> element_offset,
                                    const std::function<void(std::string_view)>& sink);

}  // namespace vezuz_izev
