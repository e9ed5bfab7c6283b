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
    const Size room{area.width * density, area.height * density - title_bar};
    if (room.width <= 0 || room.height <= 0) continue;  // it is just coming or going
    screens.rooms.insert(gdk_monitor_is_primary(monitor) ? screens.rooms.begin() : screens.rooms.end(),
                         {area.x * density, area.y * density + title_bar, room});
  }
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

WindowPlace::WindowPlace(Screens screens) : screens_(std::move(screens)) {
  if (screens_.rooms.empty())  // all of them are switched off
    screens_.rooms.push_back({0, 0, scaled(FIRST_SIZE, screens_.scale)});
  seen_ = screens_;
  chosen_ = first_size(screens_);
  chosen_scale_ = screens_.scale;
}

Area WindowPlace::appear(const Area& window, const Screens& screens, SteadyTime now) {
  note_choice(now);
  if (!screens.rooms.empty()) screens_ = seen_ = screens;
  return fit(window, now);
}

std::optional<Area> WindowPlace::follow(const Area& window, bool is_maximised, const Screens& screens,
                                        SteadyTime now) {
  const bool changes = screens != seen_ || is_maximised != was_maximised_, is_sized = window.size != size_;
  if (changes || is_sized) note_choice(now);
  if (changes) seen_ = screens, was_maximised_ = is_maximised, changed_ = now;
  if (is_sized) size_ = window.size, sized_ = now;

  if (now - changed_ < REST || seen_.rooms.empty()) return {};
  if (seen_ == screens_ && (fits_ || is_maximised)) return {};
  screens_ = seen_;
  fits_ = false;
  return is_maximised ? window : fit(window, now);
}

void WindowPlace::note_choice(SteadyTime now) {
  if (size_ != given_ && !was_maximised_ && sized_ - changed_ >= REST && now - sized_ >= REST)
    chosen_ = size_, chosen_scale_ = screens_.scale;
}

Area WindowPlace::fit(const Area& window, SteadyTime now) {
  fits_ = true;
  changed_ = now;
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
