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

std::string_view declared_encoding(std::string_view declaration) {
  const std::size_t quote = declaration.find_first_of("\"'", declaration.find("encoding"));
  if (quote == declaration.npos) return "UTF-8";
  return declaration.substr(quote + 1, declaration.find(declaration[quote], quote + 1) - quote - 1);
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
  const std::string encoding = ascii_upper(declared_encoding(declaration.source));
  const auto is_ascii = [](char c) { return static_cast<unsigned char>(c) < 0x80; };
  if (encoding == "UTF-8" || encoding == "UTF8" ||
      std::ranges::all_of(xml.substr(declaration.offset), is_ascii))
    return std::nullopt;
  return XmlFault{Kind::other_encoding, "XML declaration names another encoding than UTF-8",
                  declaration.offset};
}

}  // namespace vezuz_izev::xml_signing
