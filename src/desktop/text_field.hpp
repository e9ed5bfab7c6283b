#pragma once

#include "desktop/drawing.hpp"
#include "desktop/line_editor.hpp"

namespace vezuz_izev {

// Both are true when Enter was pressed in them.

// Only dots: the PIN itself never reaches what draws. What is typed in its dialog goes here, wherever the
// focus was; but into a closed field only once the person has gone there.
bool pin_field(int id, LineEditor& pin, bool& is_open, std::string_view hint);

bool text_field(int id, LineEditor& line, float width, float height);

}  // namespace vezuz_izev
