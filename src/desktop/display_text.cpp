#include "desktop/display_text.hpp"

#include <glib.h>

#include <algorithm>
#include <memory>

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::string_view REPLACEMENT = "\uFFFD";

using GText = std::unique_ptr<char, decltype(&g_free)>;

bool is_plain(char c) {
  return c >= ' ' && c <= '~';
}

bool hides_text(unsigned char c) {
  return (c < ' ' && c != '\n' && c != '\t') || c == 0x7F;
}

}  // namespace

std::string displayable(std::string_view text) {
  if (std::ranges::all_of(text, is_plain)) return std::string(text);

  std::string visible;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n') continue;
    if (hides_text(static_cast<unsigned char>(text[i])))
      visible += REPLACEMENT;
    else
      visible += text[i];
  }
  const GText valid(g_utf8_make_valid(visible.data(), static_cast<gssize>(visible.size())), g_free);
  const GText composed(g_utf8_normalize(valid.get(), -1, G_NORMALIZE_DEFAULT_COMPOSE), g_free);
  return composed.get();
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
