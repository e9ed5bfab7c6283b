#pragma once

#include "desktop/drawing.hpp"
#include "desktop/line_editor.hpp"

namespace vezuz_izev {

// Only dots: the PIN itself never reaches what draws. Its dialog feeds it the keys. True when it was clicked.
bool pin_field(int id, LineEditor& pin, std::string_view hint, bool focused);

// Takes the keys while it has the focus. True when Enter was pressed in it.
bool text_field(int id, LineEditor& line, float width, float height);

}  // namespace vezuz_izev
