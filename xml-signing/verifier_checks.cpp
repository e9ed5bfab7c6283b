#include "xml-signing/verifier_checks.hpp"

#include <algorithm>

#include "foundation/text.hpp"

namespace vezuz_izev::xml_signing {
namespace {

using Kind = XmlFault::Kind;
using Place = XmlFault::Place;

bool is_declared(std::string_view name, const XmlNamespaces& namespaces) {
  if (!name.contains(':')) return true;
  const std::string_view prefix = xml_prefix(name), local_name = xml_local_name(name);
  const bool has_two_parts =
      !prefix.empty() && !local_name.empty() && prefix.size() + 1 + local_name.size() == name.size();
  return has_two_parts && namespaces.find(prefix);
}

// In capitals; nothing for UTF-8.
std::optional<std::string> other_encoding(std::string_view declaration) {
  const std::size_t quote = declaration.find_first_of("\"'", declaration.find("encoding"));
  if (quote == declaration.npos) return std::nullopt;
  const std::size_t end = declaration.find(declaration[quote], quote + 1);
  std::string name = ascii_upper(declaration.substr(quote + 1, end - quote - 1));
  if (name == "UTF-8" || name == "UTF8") return std::nullopt;
  return name;
}

// In these not even ASCII letters are the bytes that we read.
bool is_wide(std::string_view encoding) {
  return encoding.starts_with("UTF-16") || encoding.starts_with("UTF-32") || encoding.contains("UCS-");
}

bool is_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; });
}

}  // namespace

std::optional<XmlFault> check_prefixes(const XmlEvent& tag, const XmlNamespaces& namespaces) {
  if (!tag.source.contains(':')) return std::nullopt;
  if (!is_declared(tag.name, namespaces))
    return XmlFault{Kind::undeclared_prefix, "element namespace prefix is not declared", tag.offset,
                    Place::element_name};
  for (const auto& [name, value] : tag.attributes()) {
    const bool is_declaration = xml_prefix(name) == "xmlns";
    if (is_declaration && value.empty())
      return XmlFault{Kind::bad_attribute, "a namespace prefix cannot be undeclared", tag.offset,
                      Place::namespace_value};
    if (!is_declaration && !is_declared(name, namespaces))
      return XmlFault{Kind::undeclared_prefix, "attribute namespace prefix is not declared", tag.offset,
                      Place::attribute_name};
  }
  return std::nullopt;
}

std::optional<XmlFault> check_encoding(const XmlEvent& declaration, std::string_view xml) {
  const auto encoding = other_encoding(declaration.source);
  if (!encoding || (!is_wide(*encoding) && is_ascii(xml.substr(declaration.offset)))) return std::nullopt;
  return XmlFault{Kind::other_encoding, "XML declaration names another encoding than UTF-8",
                  declaration.offset};
}

bool must_stay_ascii(std::string_view xml) {
  return xml.starts_with("<?xml") && other_encoding(xml.substr(0, xml.find("?>"))) && is_ascii(xml);
}

}  // namespace vezuz_izev::xml_signing
