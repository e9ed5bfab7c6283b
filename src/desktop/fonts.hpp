#pragma once

#include <imgui.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// The letters of the window, drawn anew for every scale of the screen.
namespace vezuz_izev {

enum class Face { regular, bold, monospace };

struct FontFamily {
  std::filesystem::path regular;
  std::filesystem::path bold;
};

struct FontSearch {
  std::string regular;                // the file's content; empty when no candidate could be used
  std::string bold;                   // may be empty
  std::vector<std::string> unusable;  // path and reason of each candidate passed over
};

const std::vector<FontFamily>& system_font_families();
FontSearch find_system_font(const std::vector<FontFamily>& candidates = system_font_families());

// To be called before the first frame and whenever the scale has changed, between frames.
void load_fonts(float scale);

ImFont* font(Face face, float points);

// Letters that are rare here are drawn when the first text needs them: then the fonts are to be loaded again.
void use_characters(std::string_view text);
bool fonts_lack_characters();

// Points as whole pixels of the screen.
float pt(float points);

}  // namespace vezuz_izev
