#pragma once

#include <string>
#include <vector>

#include "document-signing/pdf_update.hpp"

namespace vezuz_izev {

struct Stamp {
  double width = 0;  // as the reader sees it
  double height = 0;
  int quarter_turns = 0;  // clockwise, of the page below it
  std::string title;
  std::vector<std::string> lines;
};

// Draws the visible signature as a form XObject with its fonts and answers the object's number.
std::uint32_t write_stamp(PdfUpdate& update, const Stamp& stamp);

}  // namespace vezuz_izev
