#include "tests/support/sample_pdf.hpp"

#include <cairo-pdf.h>
#include <fmt/format.h>

namespace vezuz_izev::testing {

Bytes pdf_of(const std::vector<std::string>& objects, const std::string& trailer) {
  std::string text = "%PDF-1.4\n",
              table = fmt::format("xref\n0 {}\n0000000000 65535 f \n", objects.size() + 1);
  for (std::size_t i = 0; i < objects.size(); ++i) {
    table += fmt::format("{:010} 00000 n \n", text.size());
    text += fmt::format("{} 0 obj\n{}\nendobj\n", i + 1, objects[i]);
  }
  text += fmt::format("{}trailer\n<</Size {}/Root 1 0 R{}>>\nstartxref\n{}\n%%EOF\n", table,
                      objects.size() + 1, trailer, text.size());
  return copy_bytes(as_bytes(text));
}

Bytes sample_pdf(const SamplePdf& sample) {
  std::string kids;
  std::vector<std::string> objects(3);
  for (int i = 0; i < sample.pages; ++i) {
    kids += fmt::format("{} 0 R ", 4 + i);
    objects.push_back("<</Type/Page/Parent 2 0 R/Resources<</Font<</F 3 0 R>>>>" + sample.page_entries +
                      ">>");
  }
  objects[0] = "<</Type/Catalog/Pages 2 0 R" + sample.catalog_entries + ">>";
  objects[1] = fmt::format("<</Type/Pages/Count {}/Kids[{}]>>", sample.pages, kids);
  objects[2] = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>";
  objects.insert(objects.end(), sample.more_objects.begin(), sample.more_objects.end());
  return pdf_of(objects);
}

Bytes large_pdf(std::size_t size) {
  const auto with_filling = [](std::size_t filling) {
    return sample_pdf({.more_objects = {fmt::format("<</Length {}>>\nstream\n{}\nendstream", filling,
                                                    std::string(filling, 'x'))}});
  };
  const std::size_t guess = size - 1024;
  return with_filling(guess + size - with_filling(guess).size());
}

Bytes with_lost_object(const Bytes& pdf, int number) {
  std::string text(as_text(pdf));
  const std::size_t offset = text.find(fmt::format("\n{} 0 obj", number)) + 1;
  const std::string entry = fmt::format("{:010} 00000 n", offset);
  text.replace(text.find(entry), entry.size(), fmt::format("{:010} 00000 n", offset + 3));
  return copy_bytes(as_bytes(text));
}

Bytes hybrid_pdf() {
  std::string text(as_text(sample_pdf({.page_entries = "/MediaBox 6 0 R"})));
  const std::size_t table = text.rfind("xref\n0");
  const std::size_t objects = text.size();
  text += "5 0 obj\n<</Type/ObjStm/N 1/First 4/Length 21>>stream\n6 0 [0 0 595 842]    \nendstream\nendobj\n";
  const std::size_t stream = text.size();
  const auto entry = [](char kind, std::size_t position) {
    return std::string{kind, static_cast<char>(position >> 8), static_cast<char>(position), 0};
  };
  text += "7 0 obj\n<</Type/XRef/Size 8/W[1 2 1]/Index[5 3]/Length 12>>stream\n" + entry(1, objects) +
          entry(2, 5) + entry(1, stream) + "\nendstream\nendobj\n";
  text += fmt::format("xref\n0 0\ntrailer\n<</Size 8/Root 1 0 R/Prev {}/XRefStm {}>>\nstartxref\n{}\n%%EOF\n",
                      table, stream, text.size());
  return copy_bytes(as_bytes(text));
}

Bytes cairo_pdf(int pages) {
  Bytes pdf;
  const auto append = [](void* target, const unsigned char* data, unsigned int size) {
    static_cast<Bytes*>(target)->insert(static_cast<Bytes*>(target)->end(), data, data + size);
    return CAIRO_STATUS_SUCCESS;
  };
  cairo_surface_t* const surface = cairo_pdf_surface_create_for_stream(append, &pdf, 595, 842);
  cairo_t* const canvas = cairo_create(surface);
  for (int page = 1; page <= pages; ++page) {
    cairo_move_to(canvas, 72, 72);
    cairo_show_text(canvas, ("Trang " + std::to_string(page)).c_str());
    cairo_show_page(canvas);
  }
  cairo_destroy(canvas);
  cairo_surface_destroy(surface);
  return pdf;
}

}  // namespace vezuz_izev::testing
