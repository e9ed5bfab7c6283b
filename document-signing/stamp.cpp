#include "document-signing/stamp.hpp"

#include <cairo-pdf.h>
#include <fmt/format.h>
#include <pango/pangocairo.h>

#include <map>
#include <stdexcept>

#include "foundation/owned.hpp"

namespace vezuz_izev {
namespace {

// Both have every Vietnamese letter; another font steps in for letters that they lack.
constexpr const char* FONTS = "Noto Sans, DejaVu Sans, sans-serif";
constexpr double LARGEST_FONT = 10, SMALLEST_FONT = 3, FONT_STEP = 0.5;  // points
constexpr double PADDING = 4, FRAME = 0.75;

struct Colour {
  double red, green, blue;
};
constexpr Colour INK{0.07, 0.20, 0.42};

using Surface = Owned<cairo_surface_t, cairo_surface_destroy>;
using Canvas = Owned<cairo_t, cairo_destroy>;
using Layout = Owned<PangoLayout, g_object_unref>;
using FontDescription = Owned<PangoFontDescription, pango_font_description_free>;
using FontOptions = Owned<cairo_font_options_t, cairo_font_options_destroy>;
using Attributes = Owned<PangoAttrList, pango_attr_list_unref>;

cairo_status_t append_to_string(void* target, const unsigned char* data, unsigned int size) {
  static_cast<std::string*>(target)->append(reinterpret_cast<const char*>(data), size);
  return CAIRO_STATUS_SUCCESS;
}

Layout lay_out(cairo_t* canvas, const Stamp& stamp) {
  Layout layout(pango_cairo_create_layout(canvas));
  // Letters stand where the font wants them, not on the pixels of a screen.
  PangoContext* const context = pango_layout_get_context(layout.get());
  pango_context_set_round_glyph_positions(context, false);
  const FontOptions options(cairo_font_options_create());
  cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_NONE);
  cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_OFF);
  pango_cairo_context_set_font_options(context, options.get());

  std::string text = stamp.title;
  for (const std::string& line : stamp.lines) text += '\n' + line;
  pango_layout_set_text(layout.get(), text.data(), static_cast<int>(text.size()));

  const Attributes attributes(pango_attr_list_new());
  PangoAttribute* bold = pango_attr_weight_new(PANGO_WEIGHT_BOLD);
  bold->end_index = static_cast<guint>(stamp.title.size());
  pango_attr_list_insert(attributes.get(), bold);
  pango_layout_set_attributes(layout.get(), attributes.get());

  const double width = stamp.width - 2 * PADDING, height = stamp.height - 2 * PADDING;
  pango_layout_set_width(layout.get(), pango_units_from_double(width));
  pango_layout_set_wrap(layout.get(), PANGO_WRAP_WORD_CHAR);

  const FontDescription font(pango_font_description_from_string(FONTS));
  for (double size = LARGEST_FONT; size >= SMALLEST_FONT; size -= FONT_STEP) {
    pango_font_description_set_absolute_size(font.get(), size * PANGO_SCALE);
    pango_layout_set_font_description(layout.get(), font.get());
    int used = 0;
    pango_layout_get_size(layout.get(), nullptr, &used);
    if (pango_units_to_double(used) <= height) return layout;
  }
  pango_layout_set_height(layout.get(), pango_units_from_double(height));
  pango_layout_set_ellipsize(layout.get(), PANGO_ELLIPSIZE_END);
  return layout;
}

// A PDF of one page with the stamp on it.
std::string draw(const Stamp& stamp) {
  std::string pdf;
  const Surface surface(
      cairo_pdf_surface_create_for_stream(append_to_string, &pdf, stamp.width, stamp.height));
  const Canvas canvas(cairo_create(surface.get()));
  cairo_set_source_rgb(canvas.get(), INK.red, INK.green, INK.blue);
  cairo_set_line_width(canvas.get(), FRAME);
  cairo_rectangle(canvas.get(), FRAME / 2, FRAME / 2, stamp.width - FRAME, stamp.height - FRAME);
  cairo_stroke(canvas.get());

  const Layout layout = lay_out(canvas.get(), stamp);
  int used = 0;
  pango_layout_get_size(layout.get(), nullptr, &used);
  cairo_move_to(canvas.get(), PADDING, (stamp.height - pango_units_to_double(used)) / 2);
  pango_cairo_show_layout(canvas.get(), layout.get());

  cairo_surface_finish(surface.get());
  if (cairo_surface_status(surface.get()) != CAIRO_STATUS_SUCCESS)
    throw std::runtime_error("cannot draw the stamp");
  return pdf;
}

// Brings objects over from another document, with all that they refer to, under new numbers.
class Importer {
 public:
  Importer(PdfFile& source, PdfUpdate& target) : source_(source), target_(target) {}

  std::string value(std::string_view text) {
    if (const auto number = pdf_reference(text)) return pdf_reference_to(object(*number));
    if (text.starts_with('[')) {
      std::string items;
      for (auto rest = pdf_array_items(text);;) {
        const std::string_view item = take_pdf_value(rest);
        if (item.empty()) return '[' + items + ']';
        items += value(item) + ' ';
      }
    }
    if (text.starts_with("<<")) {
      const PdfDictionary dictionary(text);
      std::string entries;
      for (const PdfEntry& entry : dictionary.entries())
        entries += fmt::format("{} {}\n", entry.key, value(entry.value));
      // PDF/A wants written what Cairo leaves to the default.
      if (is_pdf_name(dictionary["/Subtype"], "/CIDFontType2") && dictionary["/CIDToGIDMap"].empty())
        entries += "/CIDToGIDMap /Identity\n";
      return "<<" + entries + ">>";
    }
    return std::string(text);
  }

 private:
  std::uint32_t object(std::uint32_t number) {
    const auto [copy, is_new] = copies_.try_emplace(number);
    if (!is_new) return copy->second;
    const std::uint32_t new_number = copy->second = target_.new_number();
    const PdfObject object = source_.object(number);
    const auto data = source_.stream_data(object);
    const std::string text =
        data ? pdf_stream(value(PdfDictionary(object.value).with({{"/Length", ""}})), *data)
             : value(object.value);
    target_.write(new_number, text);
    return new_number;
  }

  PdfFile& source_;
  PdfUpdate& target_;
  std::map<std::uint32_t, std::uint32_t> copies_;
};

// Turns the stamp against the page, so that it stands upright when the page is shown.
constexpr const char* MATRICES[] = {"[1 0 0 1 0 0]", "[0 1 -1 0 0 0]", "[-1 0 0 -1 0 0]", "[0 -1 1 0 0 0]"};

}  // namespace

std::uint32_t write_stamp(PdfUpdate& update, const Stamp& stamp) {
  const std::string drawing = draw(stamp);
  auto file = PdfFile::open(drawing);
  if (!file) throw std::runtime_error(file.error().message);
  const PdfDictionary catalog = file->dictionary(file->trailer()["/Root"]);
  std::string_view kids = pdf_array_items(file->resolve(file->dictionary(catalog["/Pages"])["/Kids"]));
  const PdfDictionary page = file->dictionary(take_pdf_value(kids));
  const PdfObject content = file->object(pdf_reference(page["/Contents"]).value());

  Importer importer(*file, update);
  const std::string resources = importer.value(file->resolve(page["/Resources"]));
  const std::string box = fmt::format("[0 0 {:.2f} {:.2f}]", stamp.width, stamp.height);
  const std::string dictionary = PdfDictionary().with({{"/Type", "/XObject"},
                                                       {"/Subtype", "/Form"},
                                                       {"/BBox", box},
                                                       {"/Matrix", MATRICES[stamp.quarter_turns]},
                                                       {"/Resources", resources},
                                                       {"/Filter", PdfDictionary(content.value)["/Filter"]}});
  return update.add(pdf_stream(dictionary, file->stream_data(content).value()));
}

}  // namespace vezuz_izev
