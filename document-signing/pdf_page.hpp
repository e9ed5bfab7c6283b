#pragma once

#include "document-signing/pdf.hpp"
#include "document-signing/pdf_file.hpp"

namespace vezuz_izev {

// A page of the tree, with the attributes that it may inherit.
struct PdfPage {
  std::uint32_t object = 0;
  std::string_view media_box;
  std::string_view crop_box;
  std::string_view rotate;
};

// All pages in reading order, counted and not taken from what the document claims.
Result<std::vector<PdfPage>> read_pdf_pages(PdfFile& file, std::string_view root);

// The part of a page that the reader sees.
struct PdfPageView {
  PdfRectangle box;       // in the page's own coordinates
  int quarter_turns = 0;  // clockwise, before the page is shown

  static PdfPageView of(PdfFile& file, const PdfPage& page);

  double width() const { return quarter_turns % 2 == 0 ? box.width : box.height; }
  double height() const { return quarter_turns % 2 == 0 ? box.height : box.width; }

  // Between the reader's coordinates and the page's own.
  PdfRectangle stored(const PdfRectangle& seen) const;
  PdfRectangle seen(const PdfRectangle& stored) const;
};

std::optional<PdfRectangle> pdf_rectangle(PdfFile& file, std::string_view value);
std::string pdf_rectangle_array(const PdfRectangle& rectangle);

// Where the visible signature goes, in the reader's coordinates: into the wanted rectangle, moved and shrunk
// until the page holds it, else into the lower right corner; and above earlier signatures that stand there.
PdfRectangle place_signature(const PdfPageView& view, const std::optional<PdfRectangle>& wanted,
                             std::vector<PdfRectangle> earlier_signatures);

}  // namespace vezuz_izev
