#pragma once

#include <optional>
#include <string_view>

#include "foundation/xml.hpp"

// Well-formed documents whose signature no verifier would accept.
namespace vezuz_izev::xml_signing {

std::optional<XmlFault> check_prefixes(const XmlEvent& tag, const XmlNamespaces& namespaces);

// We read and digest UTF-8; a verifier believes the declaration.
std::optional<XmlFault> check_encoding(const XmlEvent& declaration, std::string_view xml);

// A document that names another encoding, and reads the same in it only because it has nothing but ASCII.
bool must_stay_ascii(std::string_view xml);

}  // namespace vezuz_izev::xml_signing
