#include "integrations/dvc/tax_codes.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "drivers/tax_code.hpp"
#include "foundation/text.hpp"
#include "foundation/xml.hpp"

namespace vezuz_izev::dvc {
namespace {

constexpr std::string_view USUAL_ELEMENTS[] = {"MST",     "MA_SO_THUE",    "MST_NNOP",     "MST_NTHAY",
                                               "MST_NNT", "MST_NGUOI_NOP", "MST_NGUOINOP", "MA_SO_THUE_NNT"};

// By the letters alone, so also in a document that another one carries as CDATA.
std::string_view first_text_of(std::string_view element, std::string_view xml) {
  const std::string start_tag = fmt::format("<{}>", element);
  const std::size_t begin = xml.find(start_tag);
  if (begin == xml.npos) return {};
  xml.remove_prefix(begin + start_tag.size());
  const std::size_t end = xml.find(fmt::format("</{}>", element));
  return end == xml.npos ? std::string_view() : trim(xml.substr(0, end));
}

bool is_tax_code_element_name(std::string_view name) {
  const std::string upper = ascii_upper(xml_local_name(name));
  return upper == "MST" || upper.starts_with("MST_") || upper.contains("MA_SO_THUE");
}

}  // namespace

bool is_document_tax_code(std::string_view text) {
  return text.size() >= 10 && text.size() <= 13 && std::ranges::all_of(text, is_ascii_digit);
}

std::optional<std::string> find_document_tax_code(std::string_view xml, std::string_view expected) {
  for (const std::string_view element : USUAL_ELEMENTS)
    if (first_text_of(element, xml) == expected) return std::string(expected);

  using Kind = XmlEvent::Kind;
  std::optional<std::string> first;
  std::optional<std::string> text;  // of the open tax code element, as long as it has no child
  XmlReader reader(xml);
  while (const auto event = reader.next()) {
    if (event->opens_element()) text.reset();
    if (event->kind == Kind::start_tag && is_tax_code_element_name(event->name)) text.emplace();
    if (!text) continue;
    if (event->kind == Kind::text || event->kind == Kind::cdata) *text += event->text();
    if (event->kind != Kind::end_tag) continue;
    const std::string code(trim(*std::exchange(text, std::nullopt)));
    if (code == expected) return code;
    if (!first && is_document_tax_code(code)) first = code;
  }
  return first;
}

Result<> check_tax_code_match(std::string_view certificate_subject, std::string_view document_tax_code) {
  const auto own = extract_tax_code(certificate_subject);
  if (!own)
    return failure(
        "tax_code_mismatch",
        fmt::format("Không đọc được MST trên chứng thư để đối chiếu với MST hồ sơ ({}).", document_tax_code));
  if (*own != document_tax_code)
    return failure(
        "tax_code_mismatch",
        fmt::format("MST trên chứng thư ({}) không khớp MST hồ sơ ({}). Hãy cắm đúng USB Token rồi thử lại.",
                    *own, document_tax_code));
  return {};
}

}  // namespace vezuz_izev::dvc
