#include "desktop/display_text.hpp"

#include <glib.h>

#include <algorithm>
#include <memory>

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::string_view REPLACEMENT = "\uFFFD";

// More than anybody reads; a page's megabytes would stop the window at every frame.
constexpr std::size_t LONGEST_TEXT = 64 << 10;

// GLib's time to compose grows with the square of what it is given at once.
constexpr std::size_t PIECE = 1024;

using GText = std::unique_ptr<char, decltype(&g_free)>;

bool is_plain(char c) {
  return c >= ' ' && c <= '~';
}

bool hides_text(unsigned char c) {
  return (c < ' ' && c != '\n' && c != '\t') || c == 0x7F;
}

// Where a text can be parted at or shortly before `place`: before a plain letter, which no accent reaches
// across, else before any character.
std::size_t seam(std::string_view text, std::size_t place) {
  if (place >= text.size()) return text.size();
  for (std::size_t at = place; at > place - PIECE / 2; --at)
    if (is_plain(text[at])) return at;
  for (int back = 0; back < 3 && (text[place] & 0xC0) == 0x80; ++back) --place;
  return place;
}

std::string composed(std::string_view text) {
  std::string whole;
  while (!text.empty()) {
    const std::string_view piece = text.substr(0, seam(text, PIECE));
    const GText valid(g_utf8_make_valid(piece.data(), static_cast<gssize>(piece.size())), g_free);
    whole += GText(g_utf8_normalize(valid.get(), -1, G_NORMALIZE_DEFAULT_COMPOSE), g_free).get();
    text.remove_prefix(piece.size());
  }
  return whole;
}

}  // namespace

std::string displayable(std::string_view text) {
  if (text.size() > LONGEST_TEXT)
    return displayable(text.substr(0, seam(text, LONGEST_TEXT / 4))) + "…" +
           displayable(text.substr(seam(text, text.size() - LONGEST_TEXT / 4)));
  if (std::ranges::all_of(text, is_plain)) return std::string(text);

  std::string visible;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n') continue;
    if (hides_text(static_cast<unsigned char>(text[i])))
      visible += REPLACEMENT;
    else
      visible += text[i];
  }
  return composed(visible);
}

std::string displayable_line(std::string_view text, std::size_t characters) {
  std::string line = displayable(text);
  std::ranges::replace_if(line, [](char c) { return c == '\n' || c == '\t'; }, ' ');
  return shorten_text(line, characters);
}

std::string shorten_text(std::string_view text, std::size_t characters) {
  const std::size_t length = character_count(text);
  if (length <= characters) return std::string(text);
  const std::size_t first = (characters - 1) / 2;
  const std::size_t last = characters - 1 - first;
  const std::string_view beginning = shorten(text, first);
  const std::string_view cut_off = shorten(text, length - last);
  return std::string(beginning) + "…" + std::string(text.substr(cut_off.size()));
}

}  // namespace vezuz_izev
