#pragma once

#include <SDL_video.h>

#include "desktop/screens.hpp"

// What SDL does not ask of a desktop's window manager, or not so that it is done.
namespace vezuz_izev {

// Brings the window to the person, with the keyboard: from behind another program, minimised, or from another
// workspace.
void bring_to_person(SDL_Window* window);

// Hides it, minimised or not.
void withdraw(SDL_Window* window);

// The person can make it no smaller.
void set_smallest_size(SDL_Window* window, Size size);

// Where it is then, the window manager decides: it leaves a maximised window as it is.
void ask_for_place(SDL_Window* window, const Area& place);

}  // namespace vezuz_izev
