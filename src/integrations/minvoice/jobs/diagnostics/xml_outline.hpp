#pragma once

#include <set>

#include "foundation/json.hpp"

// The shape of a document without its content: which elements it has, and which of them have an Id.
namespace vezuz_izev::minvoice {

// Shared by all documents of one archive.
struct OutlineBudget {
  std::size_t paths = 1024;
  std::size_t ids = 1024;
};

struct XmlOutline {
  std::optional<std::string> root_element;
  std::size_t element_count = 0;
  std::set<std::string> element_paths;  // "/HDon/DLHDon"
  JsonArray id_attributes;
  bool is_truncated = false;
  std::optional<std::string_view> parse_error;  // why it stops before the end

  JsonObject json() const;
};

// Takes UTF-8. The documents that get here are the faulty ones, so it goes on where `XmlReader` would stop:
// past a second root, a bad attribute, or anything in a text.
XmlOutline outline_xml(std::string_view xml, OutlineBudget& budget);

}  // namespace vezuz_izev::minvoice
