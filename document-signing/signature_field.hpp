#pragma once

#include "document-signing/pdf_form.hpp"
#include "document-signing/pdf_page.hpp"
#include "document-signing/pdf_update.hpp"

namespace vezuz_izev {

// A document as far as a new signature touches it.
struct PdfDocument {
  PdfFile file;
  PdfObject catalog;
  std::vector<PdfPage> pages;
  PdfForm form;

  static Result<PdfDocument> read(std::string_view text, std::string_view wanted_field);
};

// The field that a signature goes into: an empty one that the document brings under the wanted name, or a new
// one.
struct SignatureField {
  std::string name;
  PdfObject existing;    // empty for a new field
  std::size_t page = 0;  // its index
  PdfPageView view;
  std::optional<PdfRectangle> rectangle;  // in the page's own coordinates; absent: invisible

  static Result<SignatureField> choose(PdfDocument& document, const PdfSignatureOptions& options);

  // Writes the field with its appearance, and lists a new one on its page and in the form.
  void write(PdfUpdate& update, PdfDocument& document, std::uint32_t signature,
             const PdfSignatureOptions& options) const;
};

}  // namespace vezuz_izev
