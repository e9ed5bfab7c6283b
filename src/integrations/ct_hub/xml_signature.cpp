#include "integrations/ct_hub/xml_signature.hpp"

#include <fmt/format.h>

#include "dialect/certificate_facts.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::ct_hub {
namespace {

using Fault = XmlFault::Kind;
using Place = XmlFault::Place;

// The portal has the document as a string, whatever encoding its declaration names.
constexpr CopyHabits HABITS{.empty_tags = EmptyTags::opened, .checks = XmlChecks::well_formed};
constexpr SignatureSpelling SPELLING{.has_short_methods = true};
constexpr DigestKind DIGEST = DigestKind::sha256;

// Where a document has them from an earlier signature, the next free names are taken.
constexpr std::string_view NODE_ID = "ID-NODETOSIGN-XML";
constexpr std::string_view SIGNATURE_ID = "CKyDTuID-NODETOSIGN-XML";
constexpr std::string_view OBJECT_ID = "ObjectCKyDTuID-NODETOSIGN-XML";
constexpr std::string_view PROPERTY_ID = "SignatureProperty-CKyDTuID-NODETOSIGN-XML";

constexpr std::string_view OBJECT =
    R"(<Object Id="{}"><SignatureProperties xmlns=""><SignatureProperty Target="#{}" Id="{}">)"
    R"(<SigningTime>{}</SigningTime></SignatureProperty></SignatureProperties></Object>)";

constexpr std::size_t LONGEST_QUOTED_NAME = 1024;  // a request may be nothing but one name

constexpr XmlFaultWords FAULT_WORDS[] = {
    {Fault::doctype, "DTD is not allowed"},
    {Fault::unknown_entity, "custom XML entities are not allowed", Place::text},
    {Fault::unknown_entity, "attribute value is invalid"},
    {Fault::bad_character_reference, "XML character reference is invalid", Place::text},
    {Fault::bad_character_reference, "attribute value is invalid"},
    {Fault::bad_attribute, "XML attribute is invalid"},
    {Fault::undeclared_prefix, "attribute namespace prefix is not declared", Place::attribute_name},
};

std::unexpected<ServiceError> invalid_xml(std::string message) {
  return failure("invalid_xml", std::move(message));
}

std::unexpected<ServiceError> wrong_counts(const SignXmlTarget& target) {
  return invalid_xml(fmt::format("XML must contain one root, one {} element, and at most one {} element",
                                 shorten(target.node, LONGEST_QUOTED_NAME),
                                 shorten(target.container, LONGEST_QUOTED_NAME)));
}

Result<> check_root(std::string_view name, bool is_empty_tag, const SignXmlTarget& target) {
  if (is_empty_tag) return invalid_xml("root XML element cannot be empty");
  if (xml_local_name(name) != target.root) return invalid_xml("cks root differs from the XML root");
  return {};
}

std::unexpected<ServiceError> unreadable(std::string_view xml, const XmlFault& fault,
                                         const SignXmlTarget& target) {
  if (const auto tag = second_root_tag(xml, fault))
    if (auto root = check_root(tag->name, tag->kind == XmlEvent::Kind::empty_tag, target); !root)
      return pass_on(root);
  if (fault.kind == Fault::second_root || fault.kind == Fault::unfinished) return wrong_counts(target);
  return invalid_xml(describe_xml_fault(fault, FAULT_WORDS));
}

}  // namespace

Result<PreparedXmlDocument> prepare_signature_container(std::string_view xml, const SignXmlTarget& target) {
  if (mentions_doctype_or_entity(xml)) return invalid_xml("DTD and entities are not allowed");

  XmlCopier copier(xml, HABITS);
  std::string node_id;
  std::size_t nodes = 0, containers = 0;
  while (copier.next_tag()) {
    if (copier.closes()) {
      if (copier.depth() == 2 && copier.local_name() == target.container) {
        ++containers;
        copier.mark_signature();
      }
      if (copier.depth() == 1 && containers == 0) copier.mark_signature_in_new_child(target.container);
      continue;
    }
    if (copier.depth() == 1)
      if (auto root = check_root(copier.name(), copier.is_empty_tag(), target); !root) return pass_on(root);
    if (copier.local_name() == target.node && ++nodes == 1) {
      node_id = copier.free_id(NODE_ID);
      copier.set_id(node_id);
      copier.mark_reference();
    }
  }
  auto copy = copier.finish();
  if (!copy) return unreadable(xml, copy.error(), target);
  if (nodes != 1 || containers > 1) return wrong_counts(target);
  return PreparedXmlDocument{std::move(*copy), std::move(node_id)};
}

Result<PreparedSignXml> build_signature_plan(PreparedXmlDocument document, UtcTime signing_time) {
  const XmlCopy& copy = document.copy;
  const std::string signature_id = free_xml_id(copy.text(), SIGNATURE_ID);
  const std::string object_id = free_xml_id(copy.text(), OBJECT_ID);
  std::string time = format_vietnam_time(signing_time, "%Y-%m-%dT%H:%M:%S");
  std::string start_tag = signature_start_tag(signature_id);
  std::string object =
      fmt::format(OBJECT, object_id, signature_id, free_xml_id(copy.text(), PROPERTY_ID), time);

  const auto node_digest = copy.digest_reference(DIGEST);
  if (!node_digest) return invalid_xml(describe_xml_fault(node_digest.error(), FAULT_WORDS));
  const auto object_digest = copy.digest_part(DIGEST, start_tag, object);
  if (!object_digest) return invalid_xml(describe_xml_fault(object_digest.error(), FAULT_WORDS));

  SignedReference to_node{"#" + document.node_id, {C14N_10}, *node_digest};
  // When the root or the container is signed, a verifier must take the signature out first.
  if (copy.reference_holds_signature()) to_node.transforms = {ENVELOPED_SIGNATURE, C14N_10};
  const SignedReference to_object{"#" + object_id, {C14N_10}, *object_digest};
  std::string signed_info =
      fmt::format("<SignedInfo>{}</SignedInfo>", signed_info_content(DIGEST, {to_node, to_object}, SPELLING));
  auto digest = copy.digest_part(DIGEST, start_tag, signed_info);
  if (!digest) return invalid_xml(describe_xml_fault(digest.error(), FAULT_WORDS));

  return PreparedSignXml{std::move(document.copy), std::move(start_tag), std::move(signed_info),
                         std::move(object),        std::move(time),      std::move(*digest)};
}

std::string write_xmldsig_signature(PreparedSignXml plan, std::string_view signature_base64,
                                    const Certificate& certificate) {
  const SignerKey key{.subject_name = name_text(certificate.subject_name(), PLUG_IN_NAMES),
                      .certificate_base64 = base64(certificate.der())};
  return std::move(plan.copy).with_signature(
      signature_element({plan.start_tag, plan.signed_info, signature_base64, key, plan.object}, SPELLING));
}

}  // namespace vezuz_izev::ct_hub
