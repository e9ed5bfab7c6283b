#include "integrations/dvc/documents.hpp"

#include <algorithm>

#include "foundation/text.hpp"

namespace vezuz_izev::dvc {
namespace {

constexpr std::size_t LONGEST_PATH = 32;

// No verifier of the usual kind judges these signatures, so what only such a one would mind may pass.
constexpr CopyHabits HABITS{.checks = XmlChecks::well_formed};

constexpr std::string_view STANDALONE[] = {R"( standalone="yes")", " standalone='yes'", R"( standalone="no")",
                                           " standalone='no'"};

constexpr char OTHER_ROOT[] = "GDT_SIGN_PATH root differs from XML root";
constexpr char NOT_ONE_DATA_ELEMENT[] = "XML must contain exactly one element matching GDT_SIGN_PATH";
constexpr char NOT_ONE_SIGN_ELEMENT[] = "XML must contain exactly one element matching XPATH_SIGN";

constexpr XmlFaultWords FAULT_WORDS[] = {
    {XmlFault::Kind::doctype, "DTD is not allowed"},
    {XmlFault::Kind::not_utf8, "element name is not UTF-8", XmlFault::Place::element_name},
    {XmlFault::Kind::not_utf8, "normalized XML is not UTF-8"},
};

std::unexpected<ServiceError> invalid_xml(std::string message) {
  return failure("invalid_xml", std::move(message));
}

std::string keep_xml_declaration(std::string_view xml) {
  if (xml.starts_with("\uFEFF")) xml.remove_prefix(3);
  const std::size_t end = xml.starts_with("<?xml") ? xml.find("?>") : xml.npos;
  if (end == xml.npos) return std::string(xml);
  std::string declaration(xml.substr(0, end));
  for (const std::string_view piece : STANDALONE)
    if (const std::size_t at = declaration.find(piece); at != declaration.npos)
      declaration.erase(at, piece.size());
  return std::move(declaration.append(xml.substr(end)));
}

bool is_signature_inside(const XmlCopier& copier, const ElementPath& path) {
  return copier.local_name() == "Signature" && copier.depth() > path.size() &&
         copier.path_begins_with(path) && copier.namespaces().find(xml_prefix(copier.name())) == XMLDSIG_NS;
}

bool begins_other_root(const std::optional<XmlEvent>& tag, const ElementPath& path) {
  return tag && tag->kind == XmlEvent::Kind::start_tag && tag->name != path.front();
}

enum class OldSignatures { kept, left_out };

Result<NormalizedXml> normalize(std::string_view as_given, const ElementPath& data_path,
                                const ElementPath& sign_path, OldSignatures old_signatures) {
  const std::string xml = keep_xml_declaration(as_given);
  XmlCopier copier(xml, HABITS);
  bool has_root = false;
  std::size_t data_elements = 0, sign_elements = 0;
  while (copier.next_tag()) {
    if (!std::exchange(has_root, true) && !copier.is_empty_tag() && copier.name() != data_path.front())
      return invalid_xml(OTHER_ROOT);
    if (copier.opens() && old_signatures == OldSignatures::left_out &&
        is_signature_inside(copier, sign_path)) {
      copier.leave_out_element();
    } else if (copier.opens() && copier.path_is(data_path)) {
      ++data_elements;
      copier.mark_reference();
    } else if (copier.closes() && copier.path_is(sign_path)) {
      ++sign_elements;
      copier.mark_signature();
    }
  }

  auto copy = copier.finish();
  if (!copy) {
    const XmlFault& fault = copy.error();
    if (begins_other_root(second_root_tag(xml, fault), data_path)) return invalid_xml(OTHER_ROOT);
    const bool has_no_element = !has_root && fault.kind == XmlFault::Kind::unfinished;
    if (has_no_element || fault.kind == XmlFault::Kind::second_root) return invalid_xml(NOT_ONE_DATA_ELEMENT);
    return xml_failure(fault);
  }
  if (data_elements != 1) return invalid_xml(NOT_ONE_DATA_ELEMENT);
  if (sign_elements != 1) return invalid_xml(NOT_ONE_SIGN_ELEMENT);
  return NormalizedXml{std::move(*copy), data_path.back()};
}

}  // namespace

Result<ElementPath> parse_gdt_sign_path(std::string_view text) {
  if (!text.starts_with('/') || text.ends_with('/'))
    return failure("invalid_path", "GDT_SIGN_PATH must be an absolute element path");
  const auto names = split(text.substr(1), '/');
  if (names.size() < 2 || names.size() > LONGEST_PATH || !std::ranges::all_of(names, is_simple_xml_name))
    return failure("invalid_path", "GDT_SIGN_PATH contains unsupported XPath syntax");
  return ElementPath(names.begin(), names.end());
}

Result<NormalizedXml> normalize_tax_portal_xml(std::string_view xml, const ElementPath& data_path) {
  return normalize(xml, data_path, {data_path.front()}, OldSignatures::kept);
}

Result<NormalizedXml> normalize_declaration(std::string_view xml, const ElementPath& data_path,
                                            const ElementPath& sign_path) {
  return normalize(xml, data_path, sign_path, OldSignatures::left_out);
}

std::unexpected<ServiceError> xml_failure(const XmlFault& fault) {
  return invalid_xml(describe_xml_fault(fault, FAULT_WORDS));
}

}  // namespace vezuz_izev::dvc
