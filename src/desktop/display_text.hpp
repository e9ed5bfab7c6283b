#pragma once

#include <string>
#include <string_view>

// Text from outside, made fit to be shown.
namespace vezuz_izev {

// Accents joined to their letters, as fonts expect them. Whatever would cut the text short or hide a part of
// it is replaced by a visible sign; line feeds and tabs stay. A text of more than 64 KiB loses its middle.
std::string displayable(std::string_view text);

// Without line feeds and tabs, and shortened to that many characters.
std::string displayable_line(std::string_view text, std::size_t characters = std::string::npos);

// At most that many characters: the beginning, "…" and the end.
std::string shorten_text(std::string_view text, std::size_t characters);

}  // namespace vezuz_izev
