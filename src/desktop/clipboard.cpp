#include "desktop/clipboard.hpp"

#include <SDL_clipboard.h>
#include <SDL_events.h>
#include <gdk/gdkx.h>

#include <thread>

#include "foundation/time.hpp"

namespace vezuz_izev {
namespace {

constexpr auto ANSWER_TIME = std::chrono::seconds(1);
constexpr auto LOOK_INTERVAL = std::chrono::milliseconds(1);

bool wait_for_selection(Display* display, Window window) {
  const SteadyTime deadline = std::chrono::steady_clock::now() + ANSWER_TIME;
  XEvent answer;
  while (!XCheckTypedWindowEvent(display, window, SelectionNotify, &answer)) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    SDL_PumpEvents();  // the text may be one that was copied here
    std::this_thread::sleep_for(LOOK_INTERVAL);
  }
  return answer.xselection.property != None;
}

// X11 hands a text over in a property, which every program can read for as long as its window lasts. So each
// text gets a window of its own.
ClipboardText read_x11_clipboard(Display* display) {
  const Atom utf8 = XInternAtom(display, "UTF8_STRING", False);
  const Window window = XCreateSimpleWindow(display, XDefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
  XConvertSelection(display, XInternAtom(display, "CLIPBOARD", False), utf8, utf8, window, CurrentTime);
  unsigned char* text = nullptr;
  if (wait_for_selection(display, window)) {
    constexpr long WHOLE = INT_MAX / 4;
    Atom type = None;
    int format = 0;
    unsigned long size = 0, rest = 0;
    XGetWindowProperty(display, window, utf8, 0, WHOLE, True, utf8, &type, &format, &size, &rest, &text);
  }
  XDestroyWindow(display, window);
  XFlush(display);
  return {reinterpret_cast<char*>(text), [](void* data) { XFree(data); }};
}

}  // namespace

ClipboardText read_clipboard() {
  GdkDisplay* display = gdk_display_get_default();
  if (GDK_IS_X11_DISPLAY(display)) return read_x11_clipboard(gdk_x11_display_get_xdisplay(display));
  return {SDL_GetClipboardText(), SDL_free};
}

}  // namespace vezuz_izev
