#include <SDL.h>
#include <gtk/gtk.h>

#include <array>
#include <clocale>
#include <cstdlib>

#include "desktop/desktop.hpp"

namespace vezuz_izev {
namespace {

// An input method makes one letter of several keys, and so turns a PIN into another one. SDL loads whichever
// the environment names, and else looks for IBus.
constexpr std::array<std::pair<const char*, const char*>, 3> NO_INPUT_METHOD = {
    {{"XMODIFIERS", "@im=none"}, {"SDL_IM_MODULE", "none"}, {"IBUS_ADDRESS", "/dev/null"}}};

// In its lifetime the environment names none. All that looks later, other programs too, finds the person's
// own.
class WithoutInputMethod {
 public:
  WithoutInputMethod() {
    for (std::size_t i = 0; i < own_.size(); ++i) {
      const auto [name, value] = NO_INPUT_METHOD[i];
      if (const char* own = std::getenv(name)) own_[i] = own;
      setenv(name, value, true);
    }
  }
  ~WithoutInputMethod() {
    for (std::size_t i = 0; i < own_.size(); ++i) {
      const char* name = NO_INPUT_METHOD[i].first;
      own_[i] ? setenv(name, own_[i]->c_str(), true) : unsetenv(name);
    }
  }
  WithoutInputMethod(const WithoutInputMethod&) = delete;
  WithoutInputMethod& operator=(const WithoutInputMethod&) = delete;

 private:
  std::array<std::optional<std::string>, NO_INPUT_METHOD.size()> own_;
};

}  // namespace

Result<> join_desktop_session() {
  SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,wayland");    // never a text console, whose keyboard it would take
  SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");  // the agent runs all day
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");       // signals end the program as they end others
  const bool has_screen = [] {
    const WithoutInputMethod environment;
    return SDL_Init(SDL_INIT_VIDEO) == 0;
  }();
  if (!gtk_init_check(nullptr, nullptr)) return failure("no_desktop", "Failed to initialize GTK");
  std::setlocale(LC_NUMERIC, "C");  // GTK sets the user's: "0,5" in files that must say "0.5"
  // The tray menu is served from this thread's main context.
  if (!g_main_context_acquire(nullptr))
    return failure("no_desktop", "Failed to acquire default main context");
  if (!has_screen) return failure("no_desktop", SDL_GetError());
  return {};
}

}  // namespace vezuz_izev
