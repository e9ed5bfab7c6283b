#include "xml-signing/screening.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "foundation/text.hpp"

namespace vezuz_izev {

bool mentions_doctype_or_entity(std::string_view xml) {
  return xml.contains("<!DOCTYPE") || xml.contains("<!ENTITY");
}

bool is_simple_xml_name(std::string_view name) {
  const auto may_begin = [](char c) { return is_ascii_letter(c) || c == '_'; };
  const auto may_follow = [&](char c) { return may_begin(c) || is_ascii_digit(c) || c == '-' || c == '.'; };
  return !name.empty() && may_begin(name.front()) && std::ranges::all_of(name, may_follow);
}

bool is_id_attribute(std::string_view name) {
  return equal_ignoring_ascii_case(xml_local_name(name), "id") && xml_prefix(name) != "xmlns";
}

bool is_relative_namespace(const XmlAttribute& attribute) {
  if (attribute.name != "xmlns" && xml_prefix(attribute.name) != "xmlns") return false;
  const std::string name = attribute.value();
  const std::size_t mark = name.find_first_of(":/?#");
  return !name.empty() && (mark == name.npos || name[mark] != ':' || !is_ascii_letter(name.front()));
}

std::string free_xml_id(std::string_view xml, std::string_view wanted,
                        std::optional<std::size_t> except_tag) {
  const auto may_hold_it = [&](std::string_view text) {
    return text.contains(wanted) || text.contains("&#");
  };
  std::string id(wanted);
  if (!may_hold_it(xml)) return id;

  std::set<std::string> taken;
  XmlReader reader(xml);
  while (const auto event = reader.next()) {
    if (!event->opens_element() || event->offset == except_tag || !may_hold_it(event->source)) continue;
    for (const auto& attribute : event->attributes())
      if (is_id_attribute(attribute.name)) taken.insert(attribute.value());
  }
  for (std::size_t number = 2; taken.contains(id); ++number) id = fmt::format("{}-{}", wanted, number);
  return id;
}

std::optional<XmlEvent> second_root_tag(std::string_view xml, const XmlFault& fault) {
  if (fault.kind != XmlFault::Kind::second_root) return std::nullopt;
  return XmlReader(xml.substr(fault.offset)).next();
}

std::string describe_xml_fault(const XmlFault& fault, std::span<const XmlFaultWords> table) {
  for (const auto& row : table)
    if (row.kind.value_or(fault.kind) == fault.kind && row.place.value_or(fault.place) == fault.place)
      return std::string(row.words);
  return fault.message;
}

}  // namespace vezuz_izev
