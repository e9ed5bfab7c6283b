#include "tests/support/screen.hpp"

#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <algorithm>
#include <climits>
#include <cstdint>
#include <cstring>
#include <stdexcept>

namespace vezuz_izev::testing {
namespace {

unsigned long packed(Colour colour) {
  return static_cast<unsigned long>(colour.red) << 16 | static_cast<unsigned long>(colour.green) << 8 |
         colour.blue;
}

struct Painted {
  std::size_t pixels = 0;
  int left = INT_MAX, top = INT_MAX, right = 0, bottom = 0;
};

Painted look_for(const Shade& shade) {
  Display* display = XOpenDisplay(nullptr);
  if (!display) throw std::runtime_error("there is no screen");
  const int width = XDisplayWidth(display, 0), height = XDisplayHeight(display, 0);
  XImage* image = XGetImage(display, XDefaultRootWindow(display), 0, 0, static_cast<unsigned>(width),
                            static_cast<unsigned>(height), AllPlanes, ZPixmap);
  const unsigned long dark = packed(shade.dark), light = packed(shade.light);
  Painted painted;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      // XGetPixel takes so long for a whole screen that a moment between two dialogs would pass unseen.
      std::uint32_t pixel = 0;
      std::memcpy(&pixel, image->data + y * image->bytes_per_line + x * 4, sizeof pixel);
      pixel &= 0xFFFFFF;
      if (pixel != dark && pixel != light) continue;
      ++painted.pixels;
      painted.left = std::min(painted.left, x);
      painted.top = std::min(painted.top, y);
      painted.right = std::max(painted.right, x);
      painted.bottom = std::max(painted.bottom, y);
    }
  XDestroyImage(image);
  XCloseDisplay(display);
  return painted;
}

}  // namespace

std::size_t pixels_on_screen(const Shade& shade) {
  return look_for(shade).pixels;
}

std::pair<int, int> place_on_screen(const Shade& shade) {
  const Painted painted = look_for(shade);
  return {(painted.left + painted.right) / 2, (painted.top + painted.bottom) / 2};
}

bool something_takes_keys() {
  constexpr std::size_t SMALLEST_RING = 100;
  return pixels_on_screen(palette::FOCUS) >= SMALLEST_RING;
}

std::shared_ptr<void> cover_screen(std::pair<int, int> middle) {
  constexpr int WIDTH = 300, HEIGHT = 200;
  const std::shared_ptr<Display> display(XOpenDisplay(nullptr), XCloseDisplay);  // which ends the window, too
  XSetWindowAttributes attributes{.override_redirect = True};
  const Window cover = XCreateWindow(display.get(), XDefaultRootWindow(display.get()),
                                     middle.first - WIDTH / 2, middle.second - HEIGHT / 2, WIDTH, HEIGHT, 0,
                                     CopyFromParent, InputOutput, nullptr, CWOverrideRedirect, &attributes);
  XStoreName(display.get(), cover, "cover");
  XMapRaised(display.get(), cover);
  XSync(display.get(), False);
  return display;
}

}  // namespace vezuz_izev::testing
