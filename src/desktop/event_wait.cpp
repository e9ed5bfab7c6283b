#include "desktop/event_wait.hpp"

#include <SDL_keyboard.h>
#include <glib-unix.h>
#include <wayland-client-core.h>

#include <algorithm>

// Last: X11's headers come with it, and they define everyday words.
#include <SDL_syswm.h>

namespace vezuz_izev {
namespace {

using std::chrono::milliseconds;

// Where there is no descriptor that tells of news: an unknown window system, or a key that SDL repeats
// itself.
constexpr milliseconds LOOK_INTERVAL(30);

bool a_key_is_held() {
  int count = 0;
  const Uint8* keys = SDL_GetKeyboardState(&count);
  return std::any_of(keys, keys + count, [](Uint8 held) { return held != 0; });
}

}  // namespace

EventWait::EventWait(SDL_Window* window) {
  SDL_SysWMinfo system;
  SDL_VERSION(&system.version);
  if (!SDL_GetWindowWMInfo(window, &system)) return;
  if (system.subsystem == SDL_SYSWM_WAYLAND) wayland_ = system.info.wl.display;
  if (!wayland_ && system.subsystem != SDL_SYSWM_X11) return;
  const int connection = wayland_ ? wl_display_get_fd(wayland_) : ConnectionNumber(system.info.x11.display);
  watch_ = g_unix_fd_add_full(
      G_PRIORITY_LOW, connection, G_IO_IN,
      [](int, GIOCondition, gpointer) -> gboolean { return G_SOURCE_CONTINUE; }, nullptr, nullptr);
}

EventWait::~EventWait() {
  if (watch_) g_source_remove(watch_);
}

void EventWait::sleep_until(SteadyTime deadline) const {
  const SteadyTime now = std::chrono::steady_clock::now();
  auto time = std::chrono::ceil<milliseconds>(std::max(deadline, now) - now);
  if (!watch_ || (wayland_ && a_key_is_held())) time = std::min(time, LOOK_INTERVAL);
  if (wayland_) wl_display_flush(wayland_);
  // Like the watch it ranks below GTK's own work, which it would else starve.
  const guint alarm = g_timeout_add_full(
      G_PRIORITY_LOW, static_cast<guint>(time.count()),
      [](gpointer) -> gboolean { return G_SOURCE_CONTINUE; }, nullptr, nullptr);
  g_main_context_iteration(nullptr, true);
  g_source_remove(alarm);
}

void EventWait::wake() {
  g_main_context_wakeup(nullptr);
}

}  // namespace vezuz_izev
