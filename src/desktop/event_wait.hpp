#pragma once

#include <SDL_video.h>

#include "foundation/time.hpp"

struct wl_display;

namespace vezuz_izev {

// The window and the tray share one thread. It sleeps in GTK's main context, which is made to watch the
// window's connection to the screen as well.
class EventWait {
 public:
  explicit EventWait(SDL_Window* window);
  ~EventWait();
  EventWait(const EventWait&) = delete;
  EventWait& operator=(const EventWait&) = delete;

  // Serves the tray, and returns when anything has happened or at `deadline`.
  void sleep_until(SteadyTime deadline) const;
  static void wake();  // from any thread; also ends the next sleep

 private:
  wl_display* wayland_ = nullptr;
  unsigned watch_ = 0;
};

}  // namespace vezuz_izev
