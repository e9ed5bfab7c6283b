#include "verification/pem.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::verification {
namespace {

constexpr std::string_view BEGIN = "-----BEGIN ", DASHES = "-----";

// Where a line begins with `start`; the text's end when none does.
std::size_t find_line(std::string_view text, std::string_view start) {
  for (std::size_t at = text.find(start); at != text.npos; at = text.find(start, at + 1))
    if (at == 0 || text[at - 1] == '\n' || text[at - 1] == '\r') return at;
  return text.size();
}

// Takes the next section off the text, with all that stands before the one after it.
std::optional<Outcome<PemSection>> take_section(std::string_view& text) {
  text.remove_prefix(find_line(text, BEGIN));
  if (text.empty()) return std::nullopt;
  const std::string_view first_line = trim(text.substr(0, text.find_first_of("\r\n")));
  text.remove_prefix(first_line.size());
  const std::string_view rest = text.substr(0, find_line(text, BEGIN));
  text.remove_prefix(rest.size());

  if (!first_line.ends_with(DASHES))
    return std::unexpected("illegal section start: " + valid_utf8(first_line));
  const auto label = first_line.substr(BEGIN.size(), first_line.size() - BEGIN.size() - DASHES.size());
  const std::string last_line = fmt::format("-----END {}-----", label);
  const std::size_t end = find_line(rest, "-----END ");
  if (!rest.substr(end).starts_with(last_line))
    return std::unexpected("missing section end marker: " + valid_utf8(last_line));
  auto content = decode_base64_lines(rest.substr(0, end));
  if (!content) return std::unexpected("base64 decode error: not canonical Base64");
  return PemSection{std::string(label), std::move(*content)};
}

}  // namespace

std::vector<Outcome<PemSection>> read_pem_sections(std::string_view text) {
  std::vector<Outcome<PemSection>> sections;
  while (auto section = take_section(text)) sections.push_back(std::move(*section));
  return sections;
}

std::optional<Bytes> first_pem_content(std::string_view text) {
  auto section = take_section(text);
  if (!section || !*section) return std::nullopt;
  return std::move((*section)->content);
}

std::optional<Bytes> decode_base64_lines(std::string_view text) {
  std::string digits(text);
  std::erase_if(digits, [](char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\f' || c == '\r'; });
  return decode_base64(digits);
}

}  // namespace vezuz_izev::verification
