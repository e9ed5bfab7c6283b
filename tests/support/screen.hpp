#pragma once

#include <cstddef>
#include <memory>
#include <utility>

#include "desktop/palette.hpp"

// What a person sees on the X screen that DISPLAY names.
namespace vezuz_izev::testing {

std::size_t pixels_on_screen(const Shade& shade);  // in its dark or its light look

// The middle of all that is painted in it.
std::pair<int, int> place_on_screen(const Shade& shade);

// A dialog takes keys only after the keyboard has been quiet for a while, and then shows a ring around the
// control that has them.
bool something_takes_keys();

// A bare window titled "cover" that lies above all others there, for as long as somebody holds it.
std::shared_ptr<void> cover_screen(std::pair<int, int> middle);

}  // namespace vezuz_izev::testing
