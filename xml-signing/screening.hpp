#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "foundation/xml.hpp"

// What dialects want to know of a document beside its copy, and their words for what is wrong with it.
namespace vezuz_izev {

// "<!DOCTYPE" or "<!ENTITY" anywhere, inside comments and CDATA too.
bool mentions_doctype_or_entity(std::string_view xml);

// How pages may name an element: an ASCII letter or "_", then also digits, "-" and "."; so without a prefix.
bool is_simple_xml_name(std::string_view name);

// Id, ID, id, p:Id and so on; xmlns:id declares a prefix and is none.
bool is_id_attribute(std::string_view name);

// Canonical XML has no form for a namespace name without a scheme, and verifiers give up at one.
bool is_relative_namespace(const XmlAttribute& attribute);

// `wanted`, or the first of "wanted-2", "wanted-3", ... that no element of the document has as an Id: with
// two equal Ids neither signature verifies. The tag that begins at `except_tag` does not count.
std::string free_xml_id(std::string_view xml, std::string_view wanted,
                        std::optional<std::size_t> except_tag = std::nullopt);

// The tag that a `second_root` fault is about, for dialects whose words depend on its name or its emptiness.
std::optional<XmlEvent> second_root_tag(std::string_view xml, const XmlFault& fault);

struct XmlFaultWords {
  std::optional<XmlFault::Kind> kind;  // none: whatever it is
  std::string_view words;
  std::optional<XmlFault::Place> place;  // none: wherever
};

// The words of the first row that fits, else the reader's own description.
std::string describe_xml_fault(const XmlFault& fault, std::span<const XmlFaultWords> table);

}  // namespace vezuz_izev
