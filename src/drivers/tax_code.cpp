#include "drivers/tax_code.hpp"

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

// Tried in this order; only the first place of each counts.
constexpr std::string_view TAX_CODE_MARKERS[] = {
    "MST:", "MST=", "TIN:", "TIN=", "TAXCODE:", "TAXCODE=", "MASOTHUE:", "MASOTHUE="};

// "0101234567", "0101234567001" or "0101234567-001" at the start of `text`.
std::optional<std::string> read_tax_code(std::string_view text) {
  std::string code;
  std::size_t digits = 0;
  for (const char character : text) {
    const bool is_branch_dash = character == '-' && code.size() == 10 && digits == 10;
    if (!is_ascii_digit(character) && !is_branch_dash) break;
    code.push_back(character);
    digits += is_ascii_digit(character) ? 1 : 0;
    if (digits == 13) break;
  }
  const bool complete = digits == 13 || (digits == 10 && code.size() == 10);
  return complete ? std::optional(code) : std::nullopt;
}

}  // namespace

std::optional<std::string> extract_tax_code(std::string_view subject) {
  const std::string upper_case = ascii_upper(subject);
  for (const std::string_view marker : TAX_CODE_MARKERS) {
    const auto place = upper_case.find(marker);
    if (place == std::string::npos) continue;
    if (auto code = read_tax_code(trim(subject.substr(place + marker.size())))) return code;
  }
  return std::nullopt;
}

}  // namespace vezuz_izev
