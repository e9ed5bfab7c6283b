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

// What a reader who believes the declaration makes of our bytes.
enum class ReadAs {
  written,
  other_letters,  // but for ASCII
  nothing,        // in these encodings not even the declaration is these bytes
};

constexpr std::pair<std::string_view, ReadAs> ENCODINGS[] = {
    {"UTF-8", ReadAs::written},          {"UTF8", ReadAs::written},    {"UTF-16", ReadAs::nothing},
    {"UTF16", ReadAs::nothing},          {"UTF-32", ReadAs::nothing},  {"UCS-", ReadAs::nothing},
    {"ISO-10646-UCS-", ReadAs::nothing}, {"UNICODE", ReadAs::nothing},
};

ReadAs read_as(std::string_view declaration) {
  const std::size_t quote = declaration.find_first_of("\"'", declaration.find("encoding"));
  if (quote == declaration.npos) return ReadAs::written;
  const std::string name = ascii_upper(declaration.substr(quote + 1));
  for (const auto& [beginning, reading] : ENCODINGS)
    if (name.starts_with(beginning)) return reading;
  return ReadAs::other_letters;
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
  const ReadAs reading = read_as(declaration.source);
  if (reading == ReadAs::written) return std::nullopt;
  if (reading == ReadAs::other_letters && is_ascii(xml.substr(declaration.offset))) return std::nullopt;
  return XmlFault{Kind::other_encoding, "XML declaration names another encoding than UTF-8",
                  declaration.offset};
}

bool must_stay_ascii(std::string_view xml) {
  return xml.starts_with("<?xml") && read_as(xml.substr(0, xml.find("?>"))) == ReadAs::other_letters &&
         is_ascii(xml);
}

}  // namespace vezuz_izev::xml_signing
