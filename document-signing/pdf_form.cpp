#include "document-signing/pdf_form.hpp"

namespace vezuz_izev {
namespace {

constexpr std::int64_t NO_CHANGES = 1;  // /P of a certification or a lock

// Of a field's name, as written. A longer one cannot be in the way of ours.
constexpr std::size_t LONGEST_NAME = 10'000;

bool certification_forbids_changes(PdfFile& file, const PdfDictionary& catalog) {
  const PdfDictionary certification = file.dictionary(file.dictionary(catalog["/Perms"])["/DocMDP"]);
  std::string_view references = pdf_array_items(file.resolve(certification["/Reference"]));
  while (true) {
    const std::string_view item = take_pdf_value(references);
    if (item.empty()) return false;
    const PdfDictionary reference = file.dictionary(item);
    const PdfDictionary parameters = file.dictionary(reference["/TransformParams"]);
    if (is_pdf_name(reference["/TransformMethod"], "/DocMDP") &&
        pdf_integer(file.resolve(parameters["/P"])) == NO_CHANGES)
      return true;
  }
}

}  // namespace

PdfForm PdfForm::read(PdfFile& file, const PdfDictionary& catalog, std::string_view wanted_field) {
  PdfForm form;
  form.forbids_changes = certification_forbids_changes(file, catalog);

  struct OpenNode {
    std::string_view fields;
    bool is_signature;  // fields inherit their type
  };
  std::vector<bool> seen(file.next_number());
  std::vector<OpenNode> open{
      {pdf_array_items(file.resolve(file.dictionary(catalog["/AcroForm"])["/Fields"])), false}};
  while (!open.empty()) {
    const std::string_view item = take_pdf_value(open.back().fields);
    if (item.empty()) {
      open.pop_back();
      continue;
    }
    const auto number = pdf_reference(item);
    if (!number || *number >= seen.size() || seen[*number]) continue;
    seen[*number] = true;

    const PdfDictionary field = file.dictionary(item);
    const std::string_view type = file.resolve(field["/FT"]);
    const bool is_signature = type.empty() ? open.back().is_signature : is_pdf_name(type, "/Sig");
    const bool is_signed = is_signature && !file.dictionary(field["/V"]).empty();
    if (is_signed) {
      form.signatures.push_back(field["/V"]);
      if (pdf_integer(file.resolve(file.dictionary(field["/Lock"])["/P"])) == NO_CHANGES)
        form.forbids_changes = true;
    }

    const bool is_outermost = open.size() == 1;
    if (is_outermost) {
      const std::string_view title = file.resolve(field["/T"]);
      const std::string name = title.size() <= LONGEST_NAME ? pdf_text(title).value_or("") : "";
      const bool is_widget = is_pdf_name(file.resolve(field["/Subtype"]), "/Widget");
      if (name == wanted_field && is_signature && !is_signed && is_widget)
        form.empty_signature_field = number;
      form.names.insert(name);
    }
    if (const auto kids = field["/Kids"]; !kids.empty())
      open.push_back({pdf_array_items(file.resolve(kids)), is_signature});
  }
  return form;
}

}  // namespace vezuz_izev
