#pragma once

#include <cstdint>

// Every colour of the window, in its dark and its light look.
namespace vezuz_izev {

struct Colour {
  std::uint8_t red, green, blue, alpha = 255;
};

struct Shade {
  Colour dark, light;
};

constexpr Shade same(Colour colour) {
  return {colour, colour};
}

namespace palette {

// Text
inline constexpr Shade BODY{{232, 240, 250}, {80, 80, 80}};
inline constexpr Shade STRONG{{232, 240, 250}, {0, 0, 0}};
inline constexpr Shade WHITE = same({255, 255, 255});
inline constexpr Shade STATUS{{212, 225, 240}, {70, 86, 105}};
inline constexpr Shade MENU_GLYPH{{238, 246, 255}, {25, 70, 120}};
inline constexpr Shade RED{{255, 145, 145}, {180, 35, 35}};
inline constexpr Shade NOTICE_GREEN{{130, 210, 165}, {25, 125, 70}};
inline constexpr Shade SUCCESS_GREEN{{105, 220, 155}, {25, 125, 70}};
inline constexpr Shade NOTICE_RED{{255, 120, 120}, {190, 35, 35}};
inline constexpr Shade NOTICE_AMBER{{245, 190, 90}, {170, 105, 20}};
inline constexpr Shade MONITOR_WARNING{{245, 180, 105}, {170, 75, 25}};
inline constexpr Shade REQUEST_BLUE{{130, 195, 255}, {25, 92, 170}};
inline constexpr Shade AMBER{{245, 195, 115}, {165, 95, 10}};
inline constexpr Shade SLATE{{185, 200, 220}, {75, 85, 100}};

// Surfaces
inline constexpr Shade GROUND{{12, 12, 12}, {255, 255, 255}};  // behind everything
inline constexpr Shade PANEL{{6, 10, 18, 244}, {247, 250, 255, 224}};
inline constexpr Shade WINDOW{{9, 14, 24},
                              {255, 255, 255}};  // dialogs, menus and hints: nothing shines through
inline constexpr Shade WINDOW_STROKE{{60, 60, 60}, {190, 190, 190}};
inline constexpr Shade WINDOW_SHADOW{{0, 0, 0, 96}, {0, 0, 0, 25}};
inline constexpr Shade GRADIENT_TOP{{4, 9, 17, 238}, {231, 243, 255, 218}};
inline constexpr Shade GRADIENT_BOTTOM{{12, 10, 24, 238}, {255, 246, 239, 218}};
inline constexpr Shade GLOW{{90, 150, 235, 30}, {30, 125, 210, 36}};  // in its middle
inline constexpr Shade SEPARATOR{{60, 60, 60}, {190, 190, 190}};

// Controls
inline constexpr Shade CONTROL{{60, 60, 60}, {230, 230, 230}};
inline constexpr Shade CONTROL_HOVERED{{70, 70, 70}, {220, 220, 220}};
inline constexpr Shade CONTROL_ACTIVE{{55, 55, 55}, {165, 165, 165}};
inline constexpr Shade CONTROL_STROKE_HOVERED{{150, 150, 150}, {105, 105, 105}};
inline constexpr Shade CONTROL_TEXT{{232, 240, 250}, {60, 60, 60}};
inline constexpr Shade SCROLL_HANDLE{{96, 108, 124}, {190, 198, 208}};
inline constexpr Shade FIELD{{3, 7, 13}, {239, 245, 252}};
inline constexpr Shade SELECTION{{0, 92, 128}, {144, 209, 255}};
inline constexpr Shade SELECTION_STROKE{{192, 222, 255}, {0, 83, 125}};  // and the text cursor
inline constexpr Shade FOCUS{{112, 196, 254},
                             {14, 104, 214}};  // around what takes the keys, and nowhere else
inline constexpr Shade ACTION_BLUE{{35, 125, 205}, {25, 120, 190}};
inline constexpr Shade QUIET_BUTTON{{42, 52, 68}, {232, 237, 242}};
inline constexpr Shade QUIET_BUTTON_TEXT{{230, 238, 248}, {55, 65, 78}};
inline constexpr Shade ACTION_RED = same({190, 45, 45});
inline constexpr Shade ACTION_GREEN = same({25, 145, 78});

// Cards
inline constexpr Shade LOCAL_CARD = same({35, 150, 90, 50});
inline constexpr Shade LOCAL_CARD_STROKE = same({110, 190, 145});
inline constexpr Shade REMOTE_CARD = same({45, 100, 170, 55});
inline constexpr Shade REMOTE_CARD_STROKE = same({120, 175, 235});
inline constexpr Shade TOKEN_BLUE{{130, 195, 255}, {35, 105, 190}};
inline constexpr Shade TOKEN_GREEN{{105, 220, 155}, {25, 145, 78}};
inline constexpr Shade LINE_ICON{{130, 210, 245}, {30, 135, 85}};
inline constexpr Shade HISTORY_CARD{{20, 30, 45, 130}, {248, 249, 251, 190}};

inline constexpr Shade EMPTY_ICON{{74, 112, 156}, {158, 186, 220}};

// Settings menu
inline constexpr Shade MENU_TICKED{{42, 90, 145, 190}, {142, 210, 244}};
inline constexpr Shade MENU_ICON{{232, 242, 252}, {55, 75, 95}};
inline constexpr Shade MENU_DOT{{120, 210, 255}, {20, 115, 170}};
inline constexpr Shade MENU_TEXT{{238, 246, 255}, {48, 56, 66}};

// Approval dialog
inline constexpr Shade DIALOG_DIMMING = same({0, 0, 0, 105});
inline constexpr Shade DIALOG_TITLE_BAR{{22, 31, 46}, {236, 242, 250}};
inline constexpr Shade DIALOG_HEADING{{0x82, 0xC3, 0xFF}, {0x19, 0x5C, 0xAA}};
inline constexpr Shade DIALOG_SUBTITLE{{0xF5, 0xC3, 0x73}, {0x6E, 0x46, 0x14}};
inline constexpr Shade DETAILS_CARD{{0x1C, 0x28, 0x3A}, {0xF4, 0xF8, 0xFD}};
inline constexpr Shade DETAILS_CARD_STROKE = same({0xBE, 0xD1, 0xE8});
inline constexpr Shade DIALOG_NOTE{{0xAF, 0xBE, 0xD2}, {0x5F, 0x69, 0x78}};
inline constexpr Shade TIMESTAMP_NOTE{{0x82, 0xD2, 0xA5}, {0x19, 0x7D, 0x46}};
inline constexpr Shade PIN_LABEL{{0xDC, 0xE8, 0xF5}, {0x20, 0x30, 0x46}};
inline constexpr Shade PIN_ERROR = same({0xBE, 0x2D, 0x2D});
inline constexpr Shade REFUSE = same({0xC4, 0x30, 0x30});
inline constexpr Shade ACCEPT = same({0x19, 0x91, 0x4E});

// Sharing
inline constexpr Shade FORM_NOTE{{196, 210, 228}, {80, 90, 105}};
inline constexpr Shade SITE_TILE{{28, 40, 58, 210}, {247, 249, 252, 230}};
inline constexpr Shade SITE_TILE_TICKED{{105, 190, 245}, {70, 160, 215}};
inline constexpr Shade SITE_TILE_STROKE{{52, 68, 88}, {222, 228, 236}};
inline constexpr Shade SITE_PATTERN{{178, 198, 222}, {80, 92, 110}};
inline constexpr Shade SHARE_CARD{{78, 32, 26, 120}, {255, 246, 243, 220}};
inline constexpr Shade SHARE_CARD_STROKE{{244, 146, 126}, {208, 105, 80}};
inline constexpr Shade SHARE_ICON{{255, 175, 145}, {182, 82, 52}};
inline constexpr Shade WARNING_DIMMING = same({0, 0, 0, 120});
inline constexpr Shade WARNING_HEADING{{255, 170, 170}, {185, 35, 35}};
inline constexpr Shade WARNING_TEXT{{255, 220, 220}, {140, 35, 35}};

// Updates and port conflicts
inline constexpr Shade UPDATE_ERROR = same({0xCD, 0x41, 0x41});
inline constexpr Shade CONFLICT_CARD{{100, 35, 45, 220}, {255, 238, 238, 225}};
inline constexpr Shade CONFLICT_CARD_STROKE{{245, 105, 115}, {205, 55, 55}};
inline constexpr Shade CONFLICT_HEADING{{255, 190, 195}, {185, 35, 35}};
inline constexpr Shade CONFLICT_TEXT{{255, 215, 218}, {155, 35, 35}};

}  // namespace palette
}  // namespace vezuz_izev
