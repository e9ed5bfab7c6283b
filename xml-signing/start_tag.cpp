#include "xml-signing/start_tag.hpp"

#include <span>

#include "xml-signing/screening.hpp"

namespace vezuz_izev::xml_signing {
namespace {

// A value that stood between apostrophes may hold double quotes.
void write_attributes(std::string& target, std::span<const XmlAttribute> attributes) {
  for (const auto& [name, value] : attributes) {
    target.append(" ").append(name).append("=\"");
    if (value.contains('"'))
      target += escape_xml(value, "\"");
    else
      target += value;
    target += '"';
  }
}

}  // namespace

const std::vector<XmlAttribute>& StartTag::attributes() {
  if (!attributes_) attributes_ = event_.attributes();
  return *attributes_;
}

void StartTag::add(std::string_view name, std::string written_value) {
  attributes();
  attributes_->push_back({keep(std::string(name)), keep(std::move(written_value))});
  ++added_;
}

void StartTag::set_id(std::string written_value) {
  attributes();
  is_tidied_ = true;
  const std::string_view value = keep(std::move(written_value));
  bool has_id = false;
  for (auto& attribute : *attributes_) {
    if (!is_id_attribute(attribute.name)) continue;
    attribute.source = value;
    has_id = true;
  }
  if (!has_id) attributes_->push_back({"id", value});
}

void StartTag::write_unclosed(std::string& target) {
  target += '<';
  target += is_tidied_ ? event_.name : event_.content();
  if (is_tidied_)
    write_attributes(target, attributes());
  else if (added_ > 0)
    write_attributes(target, std::span(*attributes_).last(added_));
}

}  // namespace vezuz_izev::xml_signing
