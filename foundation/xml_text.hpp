#pragma once

#include <array>
#include <string>
#include <string_view>

namespace vezuz_izev {

inline constexpr std::string_view XML_NAMESPACE = "http://www.w3.org/XML/1998/namespace";

// What stands for a character in XML text; empty for those that stand for themselves.
using XmlEscapes = std::array<std::string_view, 256>;

struct XmlEscape {
  char character;
  std::string_view written;
};

constexpr XmlEscapes xml_escapes(std::initializer_list<XmlEscape> escapes) {
  XmlEscapes table{};
  for (const auto& [character, written] : escapes) table[static_cast<unsigned char>(character)] = written;
  return table;
}

void append_escaped(std::string& target, std::string_view text, const XmlEscapes& escapes);

}  // namespace vezuz_izev
