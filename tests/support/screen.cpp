#include "tests/support/screen.hpp"

#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <stdexcept>

namespace vezuz_izev::testing {
namespace {

unsigned long packed(Colour colour) {
  return static_cast<unsigned long>(colour.red) << 16 | static_cast<unsigned long>(colour.green) << 8 |
         colour.blue;
}

}  // namespace

std::size_t pixels_on_screen(const Shade& shade) {
  Display* display = XOpenDisplay(nullptr);
  if (!display) throw std::runtime_error("there is no screen");
  const int width = XDisplayWidth(display, 0), height = XDisplayHeight(display, 0);
  XImage* image = XGetImage(display, XDefaultRootWindow(display), 0, 0, static_cast<unsigned>(width),
                            static_cast<unsigned>(height), AllPlanes, ZPixmap);
  const unsigned long dark = packed(shade.dark), light = packed(shade.light);
  std::size_t count = 0;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const unsigned long pixel = XGetPixel(image, x, y) & 0xFFFFFF;
      count += pixel == dark || pixel == light;
    }
  XDestroyImage(image);
  XCloseDisplay(display);
  return count;
}

bool something_takes_keys() {
  constexpr std::size_t SMALLEST_RING = 100;
  return pixels_on_screen(palette::FOCUS) >= SMALLEST_RING;
}

}  // namespace vezuz_izev::testing
