#pragma once

#include <set>

#include "document-signing/pdf_file.hpp"

namespace vezuz_izev {

// What a document's form says about signatures.
struct PdfForm {
  std::set<std::string> names;                         // of the outermost fields
  std::optional<std::uint32_t> empty_signature_field;  // the unsigned one of the wanted name
  std::vector<std::string_view> signatures;            // the values of the signed fields
  bool forbids_changes = false;                        // by a certification or by a signed field's lock

  static PdfForm read(PdfFile& file, const PdfDictionary& catalog, std::string_view wanted_field);
};

}  // namespace vezuz_izev
