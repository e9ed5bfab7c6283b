#include "desktop/window_manager.hpp"

#include <gdk/gdkx.h>

#include "foundation/owned.hpp"

// Last: X11's headers come with it, and they define everyday words.
#include <SDL_syswm.h>

namespace vezuz_izev {
namespace {

constexpr guint32 EVERY_WORKSPACE = 0xFFFFFFFF;

// The window as GTK's connection sees it. None where there is no X11.
Owned<GdkWindow, g_object_unref> x11_window(SDL_Window* window) {
  SDL_SysWMinfo system;
  SDL_VERSION(&system.version);
  if (!SDL_GetWindowWMInfo(window, &system) || system.subsystem != SDL_SYSWM_X11) return nullptr;
  return Owned<GdkWindow, g_object_unref>(
      gdk_x11_window_foreign_new_for_display(gdk_display_get_default(), system.info.x11.window));
}

}  // namespace

void bring_to_person(SDL_Window* window) {
  const auto x11 = x11_window(window);
  if (!x11) return SDL_RaiseWindow(window);
  if (gdk_x11_window_get_desktop(x11.get()) != EVERY_WORKSPACE)
    gdk_x11_window_move_to_desktop(x11.get(),
                                   gdk_x11_screen_get_current_desktop(gdk_window_get_screen(x11.get())));
  // SDL would ask with the time of the window's own last key. Who is behind the person's latest one passes
  // for a thief of the focus.
  GdkDisplay* display = gdk_window_get_display(x11.get());
  gdk_window_focus(x11.get(), gdk_x11_get_server_time(gdk_display_get_default_group(display)));
  gdk_display_flush(display);
}

void withdraw(SDL_Window* window) {
  SDL_HideWindow(window);  // does nothing to one that the window manager keeps out of sight
  const auto x11 = x11_window(window);
  if (!x11) return;
  gdk_window_withdraw(x11.get());
  gdk_display_flush(gdk_window_get_display(x11.get()));
}

void set_smallest_size(SDL_Window* window, Size size) {
  const auto x11 = x11_window(window);
  if (!x11) return SDL_SetWindowMinimumSize(window, size.width, size.height);
  // SDL would raise the window as well, over what the person is doing.
  Display* display = GDK_WINDOW_XDISPLAY(x11.get());
  XSizeHints hints{};
  long supplied = 0;
  XGetWMNormalHints(display, GDK_WINDOW_XID(x11.get()), &hints, &supplied);
  hints.flags |= PMinSize;
  hints.min_width = size.width;
  hints.min_height = size.height;
  XSetWMNormalHints(display, GDK_WINDOW_XID(x11.get()), &hints);
  XFlush(display);
}

void ask_for_place(SDL_Window* window, const Area& place) {
  const auto [width, height] = place.size;
  const auto x11 = x11_window(window);
  if (!x11) {
    SDL_SetWindowSize(window, width, height);
    return SDL_SetWindowPosition(window, place.x, place.y);
  }
  // SDL would take the wish for the truth, and draw at a size that the window does not have.
  int frame_top = 0, frame_left = 0;
  SDL_GetWindowBordersSize(window, &frame_top, &frame_left, nullptr, nullptr);
  Display* display = GDK_WINDOW_XDISPLAY(x11.get());
  XMoveResizeWindow(display, GDK_WINDOW_XID(x11.get()), place.x - frame_left, place.y - frame_top,
                    static_cast<unsigned>(width), static_cast<unsigned>(height));
  XSync(display, False);  // SDL has a connection of its own, and may ask to maximise the window next
}

}  // namespace vezuz_izev
