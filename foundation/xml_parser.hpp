#pragma once

#include <expat.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/xml.hpp"

namespace vezuz_izev {

// One run of Expat over a text, with what every reader here asks of XML: UTF-8, no document type, bounded
// depth and markup. It is fed piece by piece, so that its own buffers stay small beside a large text.
class XmlParser {
 public:
  explicit XmlParser(std::string_view text);
  XmlParser(const XmlParser&) = delete;
  virtual ~XmlParser() = default;

  bool advance();  // parses the next piece; false when there is none, or after a fault
  std::optional<XmlFault> fault;

 protected:
  using Attributes = const char* const*;  // names and values in turn, up to a null pointer

  virtual void on_start(std::string_view name, Attributes attributes) = 0;
  virtual void on_end(std::string_view name) = 0;

  void stop(XmlFault::Kind kind, XmlFault::Place place, std::string_view message);
  void end_early();                 // without a fault
  std::size_t offset() const;       // where the current event begins
  std::string_view source() const;  // and its characters
  std::size_t depth() const {
    return open_.size();
  }  // of the element that begins or ends; 0 outside the root
  bool has_root() const { return has_root_; }

  XML_Parser expat() const { return expat_.get(); }

 private:
  // Of an element's start tag together with those of its ancestors.
  struct OpenBytes {
    std::size_t tags = 0;
    std::size_t declarations = 0;  // of namespaces
  };

  void open_element(Attributes attributes);
  void note_error(XML_Error error);
  XmlFault::Kind kind_of(XML_Error error, XmlFault::Place place) const;
  XmlFault::Kind kind_outside_root(std::size_t offset) const;

  std::string_view text_;
  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> expat_;
  std::size_t fed_ = 0;
  bool is_done_ = false;
  bool has_ended_early_ = false;
  std::size_t piece_;
  std::size_t blocks_ = 0;  // that Expat has asked for
  std::vector<OpenBytes> open_;
  bool has_root_ = false;
};

}  // namespace vezuz_izev
