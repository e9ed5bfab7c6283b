#include "desktop/fonts.hpp"

#include <fmt/ranges.h>
#include <ft2build.h>
#include <imgui_freetype.h>
#include <imgui_internal.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <optional>
#include <span>

#include "foundation/files.hpp"

namespace vezuz_izev {
namespace {

constexpr const char* MONOSPACE_FILE = "/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf";

struct TextSize {
  Face face;
  float points;
};
constexpr TextSize TEXT_SIZES[] = {
    {Face::regular, 15}, {Face::regular, 15.5}, {Face::regular, 17},     {Face::regular, 21},
    {Face::bold, 15},    {Face::bold, 15.5},    {Face::bold, 17},        {Face::bold, 21.5},
    {Face::bold, 24},    {Face::bold, 30},      {Face::monospace, 13.5},
};

// Pairs of first and last character: what nearly every text is made of.
constexpr ImWchar COMMON_CHARACTERS[] = {
    0x0020, 0x007E, 0x00A0, 0x00FF, 0x0102, 0x0103, 0x0110, 0x0111, 0x0128, 0x0129, 0x0168,
    0x0169, 0x01A0, 0x01A1, 0x01AF, 0x01B0, 0x1EA0, 0x1EF9, 0x2013, 0x2014, 0x2018, 0x201D,
    0x2022, 0x2022, 0x2026, 0x2026, 0x20AB, 0x20AC, 0xFFFD, 0xFFFD, 0,
};
constexpr std::size_t MOST_RARE_CHARACTERS = 1000;  // a page may not fill the memory with letters

float current_scale = 1;
std::array<ImFont*, std::size(TEXT_SIZES)> loaded;

ImFontGlyphRangesBuilder common_characters() {
  ImFontGlyphRangesBuilder common;
  common.AddRanges(COMMON_CHARACTERS);
  return common;
}

class Characters {
 public:
  void use(ImWchar character) {
    if (used_.GetBit(character)) return;
    used_.SetBit(character);
    rare_.push_back(character);
  }
  void begin_frame(int frame) {
    if (frame_ == frame) return;
    frame_ = frame;
    used_ = common_characters();
    rare_.clear();
  }

  bool all_are_loaded() const {
    return std::ranges::all_of(wanted(), [this](ImWchar character) { return loaded_.GetBit(character); });
  }
  // Those of earlier frames stay for as long as there is room.
  const ImWchar* load() {
    if (rare_loaded_ + wanted().size() > MOST_RARE_CHARACTERS) {
      loaded_ = common_characters();
      rare_loaded_ = 0;
    }
    for (const ImWchar character : wanted()) {
      rare_loaded_ += !loaded_.GetBit(character);
      loaded_.SetBit(character);
    }
    ranges_.clear();
    loaded_.BuildRanges(&ranges_);
    return ranges_.Data;
  }

 private:
  // When a frame uses too many, the dialog on top keeps its own: it is drawn last.
  std::span<const ImWchar> wanted() const {
    return std::span(rare_).last(std::min(rare_.size(), MOST_RARE_CHARACTERS));
  }

  int frame_ = 0;
  ImFontGlyphRangesBuilder used_ = common_characters();  // in that frame
  std::vector<ImWchar> rare_;                            // of these, in the order of their first use

  ImFontGlyphRangesBuilder loaded_ = common_characters();
  std::size_t rare_loaded_ = 0;
  ImVector<ImWchar> ranges_;  // the atlas reads them for as long as it lives
};

Characters& characters() {
  static Characters characters;
  return characters;
}

class FreeType {
 public:
  FreeType() { FT_Init_FreeType(&library_); }
  ~FreeType() { FT_Done_FreeType(library_); }
  FreeType(const FreeType&) = delete;
  FreeType& operator=(const FreeType&) = delete;

  // How much taller a line is than its letters' nominal size; nothing when the bytes are no font.
  std::optional<float> line_height(const std::string& file) {
    FT_Face face = nullptr;
    if (FT_New_Memory_Face(library_, reinterpret_cast<const FT_Byte*>(file.data()),
                           static_cast<FT_Long>(file.size()), 0, &face))
      return {};
    std::optional<float> height;
    if (FT_IS_SCALABLE(face) && face->units_per_EM && face->charmap)
      height = static_cast<float>(face->ascender - face->descender) / static_cast<float>(face->units_per_EM);
    FT_Done_Face(face);
    return height;
  }

 private:
  FT_Library library_ = nullptr;
};

// Read once and kept: the atlas draws from it whenever the scale changes.
struct FontFile {
  std::string content;
  float line_height = 1;
};

FontFile open_font(FreeType& free_type, std::string content) {
  const auto height = free_type.line_height(content);
  return height ? FontFile{std::move(content), *height} : FontFile{};
}

struct FontFiles {
  FontFile regular, bold, monospace;

  const FontFile& of(Face face) const {
    if (face == Face::bold && !bold.content.empty()) return bold;
    if (face == Face::monospace && !monospace.content.empty()) return monospace;
    return regular;
  }
};

FontFiles read_fonts() {
  FontSearch system = find_system_font();
  if (system.regular.empty())
    fmt::print(stderr, "warning: no system Unicode font could be loaded for the window ({})\n",
               fmt::join(system.unusable, "; "));
  FreeType free_type;
  return {.regular = open_font(free_type, std::move(system.regular)),
          .bold = open_font(free_type, std::move(system.bold)),
          .monospace = open_font(free_type, read_file(MONOSPACE_FILE).value_or(""))};
}

ImFont* add_font(ImFontAtlas& atlas, const FontFile& file, float pixels, ImFontConfig config) {
  config.SizePixels = std::round(pixels * file.line_height);
  if (file.content.empty()) return config.MergeMode ? nullptr : atlas.AddFontDefault(&config);
  config.FontDataOwnedByAtlas = false;
  return atlas.AddFontFromMemoryTTF(const_cast<char*>(file.content.data()),
                                    static_cast<int>(file.content.size()), config.SizePixels, &config);
}

}  // namespace

const std::vector<FontFamily>& system_font_families() {
  static const std::vector<FontFamily> families = {
      {"/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf",
       "/usr/share/fonts/truetype/noto/NotoSans-Bold.ttf"},
      {"/usr/share/fonts/noto/NotoSans-Regular.ttf", "/usr/share/fonts/noto/NotoSans-Bold.ttf"},
      {"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf",
       "/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf"},
      {"/usr/share/fonts/truetype/freefont/FreeSans.ttf",
       "/usr/share/fonts/truetype/freefont/FreeSansBold.ttf"},
  };
  return families;
}

FontSearch find_system_font(const std::vector<FontFamily>& candidates) {
  FreeType free_type;
  FontSearch search;
  for (const auto& [regular, bold] : candidates) {
    const auto pass_over = [&](const std::string& reason) {
      search.unusable.push_back(fmt::format("{}: {}", regular.native(), reason));
    };
    auto content = read_file(regular);
    if (!content)
      pass_over(content.error().reason.message());
    else if (content->empty())
      pass_over("empty font file");
    else if (!free_type.line_height(*content))
      pass_over("damaged font file");
    else {
      search.regular = std::move(*content);
      search.bold = read_file(bold).value_or("");
      break;
    }
  }
  return search;
}

void load_fonts(float scale) {
  static const FontFiles files = read_fonts();
  current_scale = scale;
  ImFontAtlas& atlas = *ImGui::GetIO().Fonts;
  atlas.Clear();
  atlas.FontBuilderIO = ImGuiFreeType::GetBuilderForFreeType();
  atlas.FontBuilderFlags = ImGuiFreeTypeBuilderFlags_LightHinting;
  const ImWchar* const ranges = characters().load();
  for (std::size_t i = 0; i < loaded.size(); ++i) {
    const auto [face, points] = TEXT_SIZES[i];
    const FontFile& file = files.of(face);
    ImFontConfig config;
    config.GlyphRanges = ranges;
    if (face == Face::bold && files.bold.content.empty())
      config.FontBuilderFlags = ImGuiFreeTypeBuilderFlags_Bold;
    loaded[i] = add_font(atlas, file, points * scale, config);
    if (face != Face::monospace || &file == &files.regular) continue;
    config.MergeMode = true;  // monospaced fonts lack some Vietnamese letters
    add_font(atlas, files.regular, points * scale, config);
  }
  atlas.Build();
}

ImFont* font(Face face, float points) {
  std::size_t nearest = 0;
  const auto distance = [&](std::size_t i) {
    return TEXT_SIZES[i].face == face ? std::abs(TEXT_SIZES[i].points - points) : 1000.0F;
  };
  for (std::size_t i = 1; i < loaded.size(); ++i)
    if (distance(i) < distance(nearest)) nearest = i;
  return loaded[nearest];
}

void use_characters(std::string_view text) {
  characters().begin_frame(ImGui::GetFrameCount());
  const char* const end = text.data() + text.size();
  for (const char* at = text.data(); at < end;) {
    unsigned character = static_cast<unsigned char>(*at);
    if (character < 0x80) {
      ++at;
      continue;
    }
    at += ImTextCharFromUtf8(&character, at, end);
    characters().use(static_cast<ImWchar>(character));
  }
}

bool fonts_lack_characters() {
  return !characters().all_are_loaded();
}

float pt(float points) {
  return std::round(points * current_scale);
}

}  // namespace vezuz_izev
