#pragma once

#include <forward_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/xml.hpp"

namespace vezuz_izev::xml_signing {

// A start tag on its way into the copy. Most are never looked into, and cost no more than their bytes.
class StartTag {
 public:
  StartTag(const XmlEvent& event, bool is_tidied) : event_(event), is_tidied_(is_tidied) {}

  const XmlEvent& event() const { return event_; }
  const std::vector<XmlAttribute>& attributes();

  void add(std::string_view name, std::string written_value);
  void set_id(std::string written_value);

  void write_unclosed(std::string& target);  // without the final > or />

 private:
  std::string_view keep(std::string text) { return kept_.emplace_front(std::move(text)); }

  XmlEvent event_;
  bool is_tidied_;
  std::optional<std::vector<XmlAttribute>> attributes_;
  std::size_t added_ = 0;                // the last so many attributes
  std::forward_list<std::string> kept_;  // names and values that are not the document's
};

}  // namespace vezuz_izev::xml_signing
