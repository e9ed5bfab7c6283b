#pragma once

#include <string>
#include <vector>

#include "foundation/bytes.hpp"

// Documents made on the spot, with a plain cross-reference table.
namespace vezuz_izev::testing {

// Objects get the numbers 1, 2, ...; the first is the catalog. `trailer` adds entries to the trailer.
Bytes pdf_of(const std::vector<std::string>& objects, const std::string& trailer = "");

struct SamplePdf {
  int pages = 1;
  std::string page_entries = "/MediaBox[0 0 595 842]";  // of every page
  std::string catalog_entries;
  std::vector<std::string> more_objects;  // the first gets the number 4 + pages
};

// Catalog 1, page tree 2, a font 3, then the pages.
Bytes sample_pdf(const SamplePdf& sample = {});

Bytes large_pdf(std::size_t size);  // of exactly this many bytes, at least some thousand

// The cross-reference table misses this object by three bytes, which readers repair.
Bytes with_lost_object(const Bytes& pdf, int number);

// As office programs write it: a table for old readers, and a stream that adds the objects they do not see.
Bytes hybrid_pdf();

Bytes cairo_pdf(int pages);

}  // namespace vezuz_izev::testing
