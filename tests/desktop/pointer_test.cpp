#include "desktop/pointer.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

SDL_Event crossing(SDL_WindowEventID event) {
  return {.window = {.type = SDL_WINDOWEVENT, .event = static_cast<Uint8>(event)}};
}
SDL_Event motion(int x, int y) {
  return {.motion = {.type = SDL_MOUSEMOTION, .windowID = 1, .x = x, .y = y}};
}

// Else each way into the window would begin where the last one ended, and look long enough for a click to
// count.
TEST(Pointer, does_not_begin_its_way_where_it_had_left_the_window) {
  Pointer pointer;
  for (const SDL_Event& event :
       {crossing(SDL_WINDOWEVENT_ENTER), motion(9, 9), motion(700, 500), crossing(SDL_WINDOWEVENT_LEAVE),
        crossing(SDL_WINDOWEVENT_ENTER), motion(700, 500)})
    pointer.follow(event);
  EXPECT_FALSE(pointer.place());
  pointer.follow(motion(20, 30));
  ASSERT_TRUE(pointer.place());
  EXPECT_EQ(pointer.place()->x, 20);
}

}  // namespace
}  // namespace vezuz_izev
