#include "xml-signing/verifier_checks.hpp"

#include <algorithm>
#include <set>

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

// The prefixes xml and xmlns have one namespace each, and no other prefix may have these.
bool may_declare(std::string_view prefix, std::string_view uri, const XmlNamespaces& namespaces) {
  return prefix != "xmlns" && !prefix.contains(':') && uri != "http://www.w3.org/2000/xmlns/" &&
         (prefix == "xml") == (uri == namespaces.find("xml"));
}

// UTF-8, and the beginnings of encodings that write not even a declaration in these bytes. Serialisers leave
// "utf-16" on what they wrote into a string. Who believes it can read nothing, so whoever reads reads UTF-8.
constexpr std::string_view READ_AS_UTF8[] = {"UTF-8",  "UTF8", "UTF-16",        "UTF16",
                                             "UTF-32", "UCS-", "ISO-10646-UCS-"};

// Who believes the declaration reads ASCII as it is, and other letters as different ones.
bool names_other_letters(std::string_view declaration) {
  const std::size_t quote = declaration.find_first_of("\"'", declaration.find("encoding"));
  if (quote == declaration.npos) return false;
  const std::string name = ascii_upper(declaration.substr(quote + 1));
  return std::ranges::none_of(READ_AS_UTF8, [&](auto known) { return name.starts_with(known); });
}

bool is_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; });
}

}  // namespace

std::optional<XmlFault> check_prefixes(const XmlEvent& tag, const XmlNamespaces& namespaces) {
  if (!tag.source.contains(':')) return std::nullopt;
  const auto fault = [&](Kind kind, Place place, const char* message) {
    return XmlFault{kind, message, tag.offset, place};
  };
  if (!is_declared(tag.name, namespaces))
    return fault(Kind::undeclared_prefix, Place::element_name, "element namespace prefix is not declared");

  std::set<std::pair<std::string_view, std::string_view>> names;  // with their namespaces
  for (const auto& attribute : tag.attributes()) {
    const std::string_view name = attribute.name, prefix = xml_prefix(name),
                           local_name = xml_local_name(name);
    if (prefix == "xmlns" && attribute.source.empty())
      return fault(Kind::bad_attribute, Place::namespace_value, "a namespace prefix cannot be undeclared");
    if (prefix == "xmlns" || name == "xmlns") {
      if (!may_declare(prefix.empty() ? "" : name.substr(6), attribute.value(), namespaces))
        return fault(Kind::bad_attribute, Place::namespace_value, "a reserved namespace prefix is declared");
    } else if (!is_declared(name, namespaces)) {
      return fault(Kind::undeclared_prefix, Place::attribute_name,
                   "attribute namespace prefix is not declared");
    } else if (!prefix.empty() && !names.emplace(local_name, *namespaces.find(prefix)).second) {
      return fault(Kind::bad_attribute, Place::attribute_name, "an attribute is repeated in its namespace");
    }
  }
  return std::nullopt;
}

std::optional<XmlFault> check_encoding(const XmlEvent& declaration, std::string_view xml) {
  if (!names_other_letters(declaration.source) || is_ascii(xml.substr(declaration.offset)))
    return std::nullopt;
  return XmlFault{Kind::other_encoding, "XML declaration names another encoding than UTF-8",
                  declaration.offset};
}

bool must_stay_ascii(std::string_view xml) {
  return xml.starts_with("<?xml") && names_other_letters(xml.substr(0, xml.find("?>"))) && is_ascii(xml);
}

}  // namespace vezuz_izev::xml_signing
