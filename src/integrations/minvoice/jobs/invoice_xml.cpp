#include "integrations/minvoice/jobs/invoice_xml.hpp"

#include <fmt/format.h>

#include "integrations/minvoice/client/calls.hpp"

namespace vezuz_izev::minvoice {
namespace {

using Fault = XmlFault::Kind;

constexpr CopyHabits HABITS{.declaration = Declaration::replaced,
                            .comments = Kept::no,
                            .instructions = Kept::no,
                            .cdata = Cdata::as_text};

struct InvoiceSigningProfile {
  std::string_view name;
  bool (*is_signing_target)(const XmlCopier& at);
  std::string_view fixed_id;  // empty: the document's own
};

constexpr InvoiceSigningProfile INVOICE_NORMAL{
    "invoice-normal", [](const XmlCopier& at) { return at.path_ends_with({"HDon", "DSCKS", "NBan"}); }};
constexpr InvoiceSigningProfile INVOICE_CASH{
    "invoice-cash", [](const XmlCopier& at) { return at.local_name() == "CKSNNT" && at.is_inside("TDiep"); }};
constexpr InvoiceSigningProfile DECLARATION{
    "declaration", [](const XmlCopier& at) { return at.path_ends_with({"TKhai", "DSCKS", "NNT"}); }, "data"};
constexpr InvoiceSigningProfile SS04{
    "ss04", [](const XmlCopier& at) { return at.path_ends_with({"TBao", "DSCKS", "NNT"}); }};
constexpr InvoiceSigningProfile STATEMENT_SELLER{
    "statement-seller", [](const XmlCopier& at) { return at.path_ends_with({"BKe", "DSCKS", "NBan"}); }};
constexpr InvoiceSigningProfile STATEMENT_BUYER{
    "statement-buyer", [](const XmlCopier& at) { return at.path_ends_with({"BKe", "DSCKS", "NMua"}); }};

constexpr std::string_view NOT_CANONICAL = "XML canonicalization failed";

constexpr XmlFaultWords FAULT_WORDS[] = {
    {Fault::bad_attribute, "XML attribute is invalid"},
    {Fault::not_utf8, "invoice XML is not UTF-8"},
    {Fault::unknown_entity, NOT_CANONICAL},
    {Fault::bad_character_reference, NOT_CANONICAL},
    {Fault::undeclared_prefix, NOT_CANONICAL},
    {std::nullopt, "invoice XML is malformed"},
};

constexpr std::string_view SIGNING_TIME_OBJECT =
    R"(<Object Id="{0}"><SignatureProperties xmlns=""><SignatureProperty Target="#{0}">)"
    R"(<SigningTime>{1}</SigningTime></SignatureProperty></SignatureProperties></Object>)";

std::unexpected<ServiceError> invalid_xml(std::string_view message) {
  return failure("invalid_xml", std::string(message));
}

bool is_about_the_root(const XmlFault& fault) {
  return fault.kind == Fault::unfinished || fault.kind == Fault::second_root;
}

Result<const InvoiceSigningProfile*> detect_profile(std::string_view xml) {
  XmlCopier reader(xml, HABITS);
  std::size_t normal = 0, cash = 0;
  while (reader.next_tag()) {
    normal += reader.opens() && INVOICE_NORMAL.is_signing_target(reader);
    cash += reader.opens() && INVOICE_CASH.is_signing_target(reader);
  }
  if (const auto read = reader.finish(); !read)
    return invalid_xml(is_about_the_root(read.error()) ? "invoice XML must contain exactly one document root"
                                                       : describe_xml_fault(read.error(), FAULT_WORDS));
  if (normal + cash != 1)
    return invalid_xml(fmt::format(
        "invoice XML signing structure is ambiguous or unsupported (normalTargets={}, cashTargets={})",
        normal, cash));
  return cash == 1 ? &INVOICE_CASH : &INVOICE_NORMAL;
}

Result<const InvoiceSigningProfile*> profile_of(ProfileChoice choice, std::string_view xml) {
  switch (choice) {
    case ProfileChoice::automatic:
      return detect_profile(xml);
    case ProfileChoice::declaration:
      return &DECLARATION;
    case ProfileChoice::ss04:
      return &SS04;
    case ProfileChoice::statement_seller:
      return &STATEMENT_SELLER;
    case ProfileChoice::statement_buyer:
      return &STATEMENT_BUYER;
  }
  std::unreachable();
}

// Marks the one signed element and the one place for the signature.
Result<XmlCopy> copy_and_mark(XmlCopier& copier, const InvoiceSigningProfile& profile,
                              std::string_view reference_id) {
  bool awaits_cash_data = &profile == &INVOICE_CASH;  // which may come without an Id
  std::size_t targets = 0, matching_ids = 0;
  while (copier.next_tag()) {
    const bool is_target = profile.is_signing_target(copier);
    if (copier.closes()) {
      if (is_target) copier.mark_signature();
      continue;
    }
    targets += is_target;
    if (awaits_cash_data && copier.local_name() == "DLieu" && copier.is_inside("TDiep")) {
      awaits_cash_data = false;
      if (!copier.attribute("Id")) copier.add_attribute("Id", reference_id);
    }
    if (copier.attribute("Id") != reference_id) continue;
    ++matching_ids;
    copier.mark_reference(XmlCopier::Inherited::repeated);
  }

  auto copy = copier.finish();
  if (!copy && !is_about_the_root(copy.error()))
    return invalid_xml(describe_xml_fault(copy.error(), FAULT_WORDS));
  if (!copy || targets != 1 || matching_ids != 1)
    return invalid_xml(
        fmt::format("D-Erazado XML must contain one signing target and one matching Id (profile={}, "
                    "targets={}, matchingIds={})",
                    profile.name, targets, matching_ids));
  return std::move(*copy);
}

}  // namespace

Result<PreparedInvoiceSignature> build_invoice_xmldsig(std::string document_id, std::string_view xml,
                                                       std::string_view signing_time, ProfileChoice choice) {
  if (xml.size() > MAX_INVOICE_XML_BYTES || mentions_doctype_or_entity(xml))
    return invalid_xml("invoice XML is too large or contains a DTD/entity");
  auto profile = profile_of(choice, xml);
  if (!profile) return pass_on(profile);
  const std::string reference_id((*profile)->fixed_id.empty() ? document_id : (*profile)->fixed_id);

  XmlCopier copier(xml, HABITS);
  const std::string time_id = copier.free_id("signtime");  // a statement has its seller's already
  auto copy = copy_and_mark(copier, **profile, reference_id);
  if (!copy) return pass_on(copy);

  const std::string start_tag = signature_start_tag();
  std::string object = fmt::format(SIGNING_TIME_OBJECT, time_id, escape_xml(signing_time, "&<>"));
  const auto element_digest = copy->digest_reference(DigestKind::sha1);
  const auto time_digest = copy->digest_part(DigestKind::sha1, start_tag, object);
  if (!element_digest || !time_digest) return invalid_xml(NOT_CANONICAL);

  std::string signed_info =
      fmt::format("<SignedInfo>{}</SignedInfo>",
                  signed_info_content(DigestKind::sha1,
                                      {{"#" + reference_id, {ENVELOPED_SIGNATURE, C14N_10}, *element_digest},
                                       {"#" + time_id, {}, *time_digest}}));
  const auto canonical = copy->canonical_part(start_tag, signed_info);
  if (!canonical) return invalid_xml(NOT_CANONICAL);
  return PreparedInvoiceSignature{.document_id = std::move(document_id),
                                  .document = std::move(*copy),
                                  .signed_info = std::move(signed_info),
                                  .signing_time_object = std::move(object),
                                  .signed_info_sha1 = sha1(as_bytes(*canonical)),
                                  .cash_detected = *profile == &INVOICE_CASH};
}

Result<std::string> finish_invoice_xmldsig(PreparedInvoiceSignature prepared,
                                           std::string_view signature_base64,
                                           const SelectedCertificate& signer) {
  if (signature_base64.empty()) return failure("invalid_signature", "token returned an empty signature");
  const std::string signature = signature_element(
      {.start_tag = signature_start_tag(),
       .signed_info = prepared.signed_info,
       .value_base64 = signature_base64,
       .key = {.subject_name = signer.subject, .certificate_base64 = signer.certificate_base64},
       .object = prepared.signing_time_object});
  return std::move(prepared.document).with_signature(signature);
}

}  // namespace vezuz_izev::minvoice
