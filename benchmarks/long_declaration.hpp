#pragma once

#include <fmt/format.h>

#include <string>

namespace vezuz_izev {

// A long tax declaration: short values in deep sections, some attributes, Vietnamese text.
inline std::string long_declaration(std::size_t size) {
  std::string document =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<HSoThueDTu xmlns=\"http://example.vn/TKhai\" "
      "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n";
  for (int line = 0; document.size() < size - 300; ++line)
    document += fmt::format(
        "  <HHDVu id=\"ID_{0}\" xsi:nil='false'>\r\n    <STT>{0}</STT>\r\n    <Ten>Máy in &amp; giấy khổ "
        "A4 số {0}</Ten>"
        "\r\n    <ThTien>{1}</ThTien><GChu/>\r\n  </HHDVu>\r\n",
        line, line * 1000);
  return document + "</HSoThueDTu>\n";
}

}  // namespace vezuz_izev
