#include <SDL.h>
#include <gtk/gtk.h>

#include <clocale>
#include <cstdlib>

#include "desktop/desktop.hpp"

namespace vezuz_izev {
namespace {

using Variable = std::pair<const char*, const char*>;

// An input method makes one letter of several keys, and so turns a PIN into another one. SDL loads whichever
// the environment names, and else looks for IBus.
constexpr Variable NO_INPUT_METHOD[] = {
    {"XMODIFIERS", "@im=none"}, {"SDL_IM_MODULE", "none"}, {"IBUS_ADDRESS", "/dev/null"}};

// In its lifetime the environment says this. All that looks later, other programs too, finds the person's
// own.
class PassingEnvironment {
 public:
  explicit PassingEnvironment(std::span<const Variable> variables) {
    for (const auto& [name, value] : variables) {
      const char* own = std::getenv(name);
      own_.emplace_back(name, own ? std::optional<std::string>(own) : std::nullopt);
      setenv(name, value, true);
    }
  }
  ~PassingEnvironment() {
    for (const auto& [name, own] : own_) own ? setenv(name, own->c_str(), true) : unsetenv(name);
  }
  PassingEnvironment(const PassingEnvironment&) = delete;
  PassingEnvironment& operator=(const PassingEnvironment&) = delete;

 private:
  std::vector<std::pair<const char*, std::optional<std::string>>> own_;
};

}  // namespace

Result<> join_desktop_session() {
  SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,wayland");    // never a text console, whose keyboard it would take
  SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");  // the agent runs all day
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");       // SDL would keep them from ending the program
  // The click that gives the window the focus is one like any other.
  SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
  const bool has_screen = [] {
    const PassingEnvironment environment(NO_INPUT_METHOD);
    return SDL_Init(SDL_INIT_VIDEO) == 0;
  }();
  const bool has_toolkit = [&] {
    // Each way to the screen has a scale of its own, and GTK is asked for the one of SDL's window.
    const Variable same_way[] = {{"GDK_BACKEND", has_screen ? SDL_GetCurrentVideoDriver() : "*"}};
    const PassingEnvironment environment(same_way);
    return gtk_init_check(nullptr, nullptr);
  }();
  if (!has_toolkit) return failure("no_desktop", "Failed to initialize GTK");
  std::setlocale(LC_NUMERIC, "C");  // GTK sets the user's: "0,5" in files that must say "0.5"
  // The tray menu is served from this thread's main context.
  if (!g_main_context_acquire(nullptr))
    return failure("no_desktop", "Failed to acquire default main context");
  if (!has_screen) return failure("no_desktop", SDL_GetError());
  return {};
}

}  // namespace vezuz_izev
