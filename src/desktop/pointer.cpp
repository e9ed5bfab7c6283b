#include "desktop/pointer.hpp"

#include <utility>

namespace vezuz_izev {

void Pointer::follow(const SDL_Event& event) {
  const auto put = [this](const auto& at) {
    place_.reset();
    if (at.windowID) place_ = {static_cast<float>(at.x), static_cast<float>(at.y)};
  };
  switch (event.type) {
    case SDL_WINDOWEVENT:
      if (event.window.event == SDL_WINDOWEVENT_ENTER || event.window.event == SDL_WINDOWEVENT_LEAVE)
        place_.reset(), has_just_come_ = true;
      break;
    case SDL_MOUSEMOTION:
      // The first one after it came may still tell where it had left the window.
      if (!std::exchange(has_just_come_, false)) put(event.motion);
      break;
    case SDL_MOUSEWHEEL:
      place_ = {static_cast<float>(event.wheel.mouseX), static_cast<float>(event.wheel.mouseY)};
      break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
      put(event.button);
      if (event.button.button == SDL_BUTTON_LEFT) button_is_down_ = event.type == SDL_MOUSEBUTTONDOWN;
      break;
    default:
      break;
  }
}

}  // namespace vezuz_izev
