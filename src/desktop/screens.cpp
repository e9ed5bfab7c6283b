#include "desktop/screens.hpp"

#include <gdk/gdkx.h>

#include <algorithm>
#include <cmath>

namespace vezuz_izev {
namespace {

constexpr Size FIRST_SIZE{1520, 760}, SMALLEST_SIZE{980, 520};
constexpr int TITLE_BAR_HEIGHT = 40;  // the desktop puts it on top of the window's own height

int scaled(int length, float scale) {
  return static_cast<int>(std::lround(static_cast<float>(length) * scale));
}
Size scaled(Size size, float scale) {
  return {scaled(size.width, scale), scaled(size.height, scale)};
}
Size smaller(Size one, Size other) {
  return {std::min(one.width, other.width), std::min(one.height, other.height)};
}

int common_length(int start, int length, int other_start, int other_length) {
  return std::max(0, std::min(start + length, other_start + other_length) - std::max(start, other_start));
}

}  // namespace

Screens look_at_screens() {
  GdkDisplay* display = gdk_display_get_default();
  const bool units_are_pixels = GDK_IS_X11_DISPLAY(display);
  const double resolution = gdk_screen_get_resolution(gdk_display_get_default_screen(display));
  Screens screens{.scale = resolution > 0 ? static_cast<float>(resolution / 96) : 1};
  for (int i = 0; i < gdk_display_get_n_monitors(display); ++i) {
    GdkMonitor* monitor = gdk_display_get_monitor(display, i);
    const int density = units_are_pixels ? gdk_monitor_get_scale_factor(monitor) : 1;
    if (i == 0) screens.scale = std::clamp(screens.scale * static_cast<float>(density), 0.75F, 4.0F);
    GdkRectangle area;
    gdk_monitor_get_workarea(monitor, &area);
    const int title_bar = scaled(TITLE_BAR_HEIGHT, screens.scale);
    screens.rooms.insert(gdk_monitor_is_primary(monitor) ? screens.rooms.begin() : screens.rooms.end(),
                         {area.x * density,
                          area.y * density + title_bar,
                          {area.width * density, area.height * density - title_bar}});
  }
  if (screens.rooms.empty())  // all of them are switched off
    screens.rooms.push_back({0, 0, scaled(FIRST_SIZE, screens.scale)});
  return screens;
}

Size first_size(const Screens& screens) {
  return smaller(scaled(FIRST_SIZE, screens.scale), screens.rooms.front().size);
}

Size smallest_size(const Screens& screens) {
  Size size = scaled(SMALLEST_SIZE, screens.scale);
  for (const Area& room : screens.rooms) size = smaller(size, room.size);
  return size;
}

Area WindowPlace::follow(const Area& window, Screens screens) {
  if (window.size != given_) chosen_ = window.size, chosen_scale_ = screens_.scale;
  screens_ = std::move(screens);
  const Area& room = *std::ranges::max_element(screens_.rooms, {}, [&window](const Area& room) {
    return common_length(window.x, window.size.width, room.x, room.size.width) *
           common_length(window.y, window.size.height, room.y, room.size.height);
  });
  const Size smallest = smallest_size(screens_), wanted = scaled(chosen_, screens_.scale / chosen_scale_);
  given_ = {std::clamp(wanted.width, smallest.width, room.size.width),
            std::clamp(wanted.height, smallest.height, room.size.height)};
  return {std::clamp(window.x, room.x, room.x + room.size.width - given_.width),
          std::clamp(window.y, room.y, room.y + room.size.height - given_.height), given_};
}

}  // namespace vezuz_izev
