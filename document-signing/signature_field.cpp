#include "document-signing/signature_field.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "document-signing/stamp.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::int64_t HAS_SIGNATURES_AND_GROWS_ONLY = 3;  // the form's /SigFlags
constexpr std::string_view PRINTS_AND_IS_LOCKED = "132";   // the widget's /F

// "Signature1" is followed by "Signature2"; a longer number belongs to an identifier and gets one of its own.
std::string free_name(const std::string& wanted, const std::set<std::string>& taken) {
  const std::size_t size = wanted.size();
  const bool counts = size > 1 && is_ascii_digit(wanted[size - 1]) && !is_ascii_digit(wanted[size - 2]);
  const std::string stem = counts ? wanted.substr(0, size - 1) : wanted + '_';
  int number = counts ? wanted.back() - '0' : 1;
  std::string name = wanted;
  while (taken.contains(name)) name = stem + std::to_string(++number);
  return name;
}

std::string_view annotations(PdfFile& file, const PdfPage& page) {
  return PdfDictionary(file.object(page.object).value)["/Annots"];
}

// Finds the page that shows the field; one that no page shows is left alone.
std::optional<SignatureField> existing_field(PdfDocument& document, const std::string& name) {
  if (!document.form.empty_signature_field) return std::nullopt;
  const std::uint32_t number = *document.form.empty_signature_field;
  for (std::size_t page = 0; page < document.pages.size(); ++page) {
    auto items = pdf_array_items(document.file.resolve(annotations(document.file, document.pages[page])));
    for (std::string_view item; !(item = take_pdf_value(items)).empty();) {
      if (pdf_reference(item) != number) continue;
      const PdfObject field = document.file.object(number);
      return SignatureField{name, field, page, PdfPageView::of(document.file, document.pages[page]),
                            pdf_rectangle(document.file, PdfDictionary(field.value)["/Rect"])};
    }
  }
  return std::nullopt;
}

std::vector<PdfRectangle> signatures_on(PdfFile& file, const PdfPage& page) {
  std::vector<PdfRectangle> rectangles;
  auto items = pdf_array_items(file.resolve(annotations(file, page)));
  for (std::string_view item; !(item = take_pdf_value(items)).empty();) {
    const PdfDictionary annotation = file.dictionary(item);
    const auto rectangle = pdf_rectangle(file, annotation["/Rect"]);
    if (rectangle && is_pdf_name(file.resolve(annotation["/FT"]), "/Sig")) rectangles.push_back(*rectangle);
  }
  return rectangles;
}

Stamp stamp(const SignatureField& field, const PdfSignatureOptions& options) {
  // A reason such as "Digitally signed by ..." already names the signer.
  const bool reason_names_signer = options.reason.contains(options.signer_name);
  std::vector<std::string> lines{reason_names_signer ? options.reason : options.signer_name};
  if (!reason_names_signer && !options.reason.empty()) lines.push_back(options.reason);
  if (options.location) lines.push_back(*options.location);
  lines.push_back(format_utc(options.signing_time, "%Y-%m-%d %H:%M UTC"));

  const int quarter_turns = field.view.quarter_turns;
  auto [x, y, width, height] = *field.rectangle;
  if (quarter_turns % 2 == 1) std::swap(width, height);
  return {width, height, quarter_turns, options.appearance_text, lines};
}

void list_on_page(PdfUpdate& update, PdfFile& file, const PdfPage& page, std::uint32_t field) {
  const PdfObject object = file.object(page.object);
  const PdfDictionary entries(object.value);
  const std::string list = update.extended(entries["/Annots"], field);
  update.write(object.number, update.changed(entries, {{"/Annots", list}}), object.generation);
}

// Looks at the pages, because viewers also fill in fields that the form does not list. They find some, too,
// where we cannot read on.
bool shows_only_signatures(PdfDocument& document) {
  PdfFile& file = document.file;
  return std::ranges::all_of(document.pages, [&](const PdfPage& page) {
    const PdfDictionary entries(file.object(page.object).value);
    if (!entries.is_whole() || file.is_lost(entries["/Annots"])) return false;
    auto items = pdf_array_items(file.resolve(entries["/Annots"]));
    for (std::string_view item; !(item = take_pdf_value(items)).empty();) {
      const PdfDictionary annotation = file.dictionary(item);
      const bool is_widget = is_pdf_name(file.resolve(annotation["/Subtype"]), "/Widget");
      const bool is_signature = is_pdf_name(file.resolve(annotation["/FT"]), "/Sig");
      if (annotation.empty() || !annotation.is_whole() || (is_widget && !is_signature)) return false;
    }
    return true;
  });
}

void update_form(PdfUpdate& update, PdfDocument& document, std::optional<std::uint32_t> new_field) {
  PdfFile& file = document.file;
  const PdfDictionary catalog(document.catalog.value);
  const PdfDictionary form = file.dictionary(catalog["/AcroForm"]);
  const std::string fields =
      new_field ? update.extended(form["/Fields"], *new_field) : std::string(form["/Fields"]);
  const auto flags = pdf_integer(file.resolve(form["/SigFlags"])).value_or(0) | HAS_SIGNATURES_AND_GROWS_ONLY;
  // Viewers that are asked to draw all fields anew draw the stamp as nothing. But other fields may show their
  // values only then, and earlier signers agreed to the form as it is.
  const bool draws_anew = !form["/NeedAppearances"].empty() &&
                          (!document.form.signatures.empty() || !shows_only_signatures(document));
  const std::string text =
      update.changed(form, {{"/Fields", fields},
                            {"/SigFlags", std::to_string(flags)},
                            {"/NeedAppearances", draws_anew ? form["/NeedAppearances"] : ""}});

  const auto number = pdf_reference(catalog["/AcroForm"]);
  if (number && !form.empty()) return void(update.write(*number, text, file.object(*number).generation));
  update.write(document.catalog.number, update.changed(catalog, {{"/AcroForm", text}}),
               document.catalog.generation);
}

}  // namespace

Result<PdfDocument> PdfDocument::read(std::string_view text, std::string_view wanted_field) {
  auto file = PdfFile::open(text);
  if (!file) return pass_on(file);
  const PdfObject catalog = file->object(pdf_reference(file->trailer()["/Root"]).value_or(0));
  const PdfDictionary entries(catalog.value);
  auto pages = read_pdf_pages(*file, entries["/Pages"]);
  if (!pages) return pass_on(pages);
  PdfForm form = PdfForm::read(*file, entries, wanted_field);
  return PdfDocument{std::move(*file), catalog, std::move(*pages), std::move(form)};
}

Result<SignatureField> SignatureField::choose(PdfDocument& document, const PdfSignatureOptions& options) {
  if (auto field = existing_field(document, options.field_name)) return *field;

  const std::size_t page_number = options.page.value_or(document.pages.size());
  if (page_number < 1 || page_number > document.pages.size())
    return failure("invalid_pdf", fmt::format("PDF has no page {}", page_number));
  const PdfPage& page = document.pages[page_number - 1];
  SignatureField field;
  field.name = free_name(options.field_name, document.form.names);
  field.page = page_number - 1;
  field.view = PdfPageView::of(document.file, page);
  if (options.rectangle || options.place_visible_rectangle)
    field.rectangle =
        field.view.stored(place_signature(field.view, options.rectangle, signatures_on(document.file, page)));
  return field;
}

void SignatureField::write(PdfUpdate& update, PdfDocument& document, std::uint32_t signature,
                           const PdfSignatureOptions& options) const {
  const std::string appearance =
      rectangle ? fmt::format("<</N {}>>", pdf_reference_to(write_stamp(update, stamp(*this, options)))) : "";
  const std::string value = pdf_reference_to(signature);

  if (!existing.value.empty()) {
    const PdfDictionary entries(existing.value);
    update.write(existing.number,
                 update.changed(entries, {{"/V", value}, {"/F", PRINTS_AND_IS_LOCKED}, {"/AP", appearance}}),
                 existing.generation);
    return update_form(update, document, std::nullopt);
  }

  const PdfPage& shown_on = document.pages[page];
  const std::uint32_t field =
      update.add(PdfDictionary().with({{"/Type", "/Annot"},
                                       {"/Subtype", "/Widget"},
                                       {"/FT", "/Sig"},
                                       {"/T", pdf_text_string(name)},
                                       {"/V", value},
                                       {"/F", PRINTS_AND_IS_LOCKED},
                                       {"/P", pdf_reference_to(shown_on.object)},
                                       {"/Rect", pdf_rectangle_array(rectangle.value_or(PdfRectangle()))},
                                       {"/AP", appearance}}));
  list_on_page(update, document.file, shown_on, field);
  update_form(update, document, field);
}

}  // namespace vezuz_izev
