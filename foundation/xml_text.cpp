#include "foundation/xml_text.hpp"

#include <algorithm>
#include <charconv>

#include "foundation/text.hpp"
#include "foundation/xml.hpp"

namespace vezuz_izev {
namespace {

struct PredefinedEntity {
  std::string_view name;
  char character;
  std::string_view reference;
};

constexpr PredefinedEntity ENTITIES[] = {{"amp", '&', "&amp;"},
                                         {"lt", '<', "&lt;"},
                                         {"gt", '>', "&gt;"},
                                         {"quot", '"', "&quot;"},
                                         {"apos", '\'', "&apos;"}};

struct Delimiters {
  std::string_view front;
  std::string_view back;
};

constexpr Delimiters delimiters(XmlEvent::Kind kind) {
  switch (kind) {
    case XmlEvent::Kind::start_tag:
      return {"<", ">"};
    case XmlEvent::Kind::end_tag:
      return {"</", ">"};
    case XmlEvent::Kind::empty_tag:
      return {"<", "/>"};
    case XmlEvent::Kind::reference:
      return {"&", ";"};
    case XmlEvent::Kind::cdata:
      return {"<![CDATA[", "]]>"};
    case XmlEvent::Kind::comment:
      return {"<!--", "-->"};
    case XmlEvent::Kind::instruction:
    case XmlEvent::Kind::declaration:
      return {"<?", "?>"};
    case XmlEvent::Kind::text:
      break;
  }
  return {};
}

bool is_space(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

// `reference` stands between "&" and ";" and has been checked by the parser.
void append_resolved(std::string& target, std::string_view reference) {
  if (!reference.starts_with('#')) {
    const auto* entity = std::ranges::find(ENTITIES, reference, &PredefinedEntity::name);
    if (entity != std::end(ENTITIES)) target += entity->character;
    return;
  }
  const bool is_hex = reference.starts_with("#x");
  std::uint32_t character = 0;
  std::from_chars(reference.data() + (is_hex ? 2 : 1), reference.data() + reference.size(), character,
                  is_hex ? 16 : 10);
  append_character(target, character);
}

void append_with_line_ends(std::string& target, std::string_view text) {
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool is_pair = text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n';
    if (!is_pair) target += text[i] == '\r' ? '\n' : text[i];
  }
}

}  // namespace

void append_escaped(std::string& target, std::string_view text, const XmlEscapes& escapes) {
  std::size_t written = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const std::string_view escape = escapes[static_cast<unsigned char>(text[i])];
    if (escape.empty()) continue;
    target.append(text, written, i - written).append(escape);
    written = i + 1;
  }
  target.append(text, written);
}

std::string escape_xml(std::string_view text, std::string_view characters) {
  XmlEscapes escapes{};
  for (const auto& entity : ENTITIES)
    if (characters.contains(entity.character))
      escapes[static_cast<unsigned char>(entity.character)] = entity.reference;
  std::string escaped;
  append_escaped(escaped, text, escapes);
  return escaped;
}

std::string_view xml_prefix(std::string_view name) {
  const std::size_t colon = name.find(':');
  return colon == name.npos ? std::string_view() : name.substr(0, colon);
}

std::string_view xml_local_name(std::string_view name) {
  return name.substr(name.rfind(':') + 1);
}

std::string XmlAttribute::value() const {
  std::string value;
  for (std::size_t i = 0; i < source.size(); ++i) {
    if (source[i] == '&') {
      const std::size_t end = source.find(';', i);
      append_resolved(value, source.substr(i + 1, end - i - 1));
      i = end;
    } else if (source[i] != '\r' || i + 1 == source.size() || source[i + 1] != '\n') {
      value += is_space(source[i]) ? ' ' : source[i];
    }
  }
  return value;
}

std::string_view XmlEvent::content() const {
  const auto [front, back] = delimiters(kind);
  return source.substr(front.size(), source.size() - front.size() - back.size());
}

std::string XmlEvent::text() const {
  std::string text;
  if (kind == Kind::reference) append_resolved(text, content());
  if (kind == Kind::text || kind == Kind::cdata) append_with_line_ends(text, content());
  return text;
}

std::vector<XmlAttribute> XmlEvent::attributes() const {
  std::vector<XmlAttribute> attributes;
  if (!opens_element()) return attributes;
  std::string_view rest = content().substr(name.size());
  const auto skip_space = [&] {
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n"), rest.size()));
  };
  for (skip_space(); !rest.empty(); skip_space()) {
    const std::string_view name = rest.substr(0, rest.find_first_of(" \t\r\n="));
    rest.remove_prefix(rest.find_first_of("\"'"));
    const std::string_view value = rest.substr(1, rest.find(rest.front(), 1) - 1);
    rest.remove_prefix(value.size() + 2);
    attributes.push_back({name, value});
  }
  return attributes;
}

}  // namespace vezuz_izev
