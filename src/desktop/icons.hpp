#pragma once

#include <imgui.h>

// Small signs of lines and circles, drawn for the fonts' sake: no system font has all of them.
namespace vezuz_izev {

enum class Icon {
  usb_token,
  crosshair,
  shield,
  network,
  certificate,
  clock,
  locked,
  success,
  failure,
  warning,
  menu,
  automatic,
  sun,
  moon,
  link,
  window,
  power,
  renew,
  page,
};

// In a square whose sides have `size` pixels, around `centre`.
void draw_icon(ImDrawList& canvas, Icon icon, ImVec2 centre, float size, ImU32 colour);

}  // namespace vezuz_izev
