#pragma once

#include <SDL_events.h>
#include <imgui.h>

#include <optional>

namespace vezuz_izev {

// Where the pointer is, event by event: a busy desktop hands over many at a time.
class Pointer {
 public:
  void follow(const SDL_Event& event);

  const std::optional<ImVec2>& place() const { return place_; }  // in the window's own units, while over it
  bool button_is_down() const { return button_is_down_; }

 private:
  std::optional<ImVec2> place_;
  bool has_just_come_ = false;
  bool button_is_down_ = false;
};

}  // namespace vezuz_izev
