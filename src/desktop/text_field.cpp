#include "desktop/text_field.hpp"

#include <algorithm>
#include <functional>

#include "desktop/focus.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr float RADIUS = 7;
constexpr float MARGIN = 12;
constexpr TextStyle LETTERS{.size = 17, .colour = palette::STRONG};

// Where on the screen the gap before a character lies.
using Gaps = std::function<float(std::size_t position)>;

float middle_of(const Pressable& field) {
  return (field.corner.y + field.opposite.y) / 2;
}

void place_cursor_at_pointer(LineEditor& line, const Gaps& gap_before) {
  const float pointer = ImGui::GetIO().MousePos.x;
  std::size_t position = 0;
  while (position < line.length() && (gap_before(position) + gap_before(position + 1)) / 2 < pointer)
    ++position;
  line.place_cursor(position);
  wake_text_cursor();
}

// All but the characters, which are drawn over it.
void draw_field(const Pressable& field, const LineEditor& line, const Gaps& gap_before, bool focused) {
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.AddRectFilled(field.corner, field.opposite, ink(palette::FIELD), pt(RADIUS));
  canvas.AddRect(field.corner, field.opposite, ink(focused ? palette::FOCUS : palette::WINDOW_STROKE),
                 pt(RADIUS), 0, focused ? pt(3) : 1);
  const auto mark = [&](float left, float right, const Shade& colour) {
    canvas.AddRectFilled({std::max(left, field.corner.x + pt(4)), middle_of(field) - pt(12)},
                         {right, middle_of(field) + pt(12)}, ink(colour));
  };
  if (!focused) return;
  if (line.selection_start() != line.selection_end())
    mark(gap_before(line.selection_start()),
         std::min(gap_before(line.selection_end()), field.opposite.x - pt(4)), palette::SELECTION);
  if (text_cursor_is_lit())
    mark(gap_before(line.cursor()) - 1, gap_before(line.cursor()) + 1, palette::SELECTION_STROKE);
}

// True for Enter.
bool take_keys(LineEditor& line, bool focused) {
  if (!focused || !waiting_keystroke()) return false;
  if (line.apply(*waiting_keystroke())) redo_frame();
  return take_key(Key::enter);
}

}  // namespace

bool pin_field(int id, LineEditor& pin, bool& is_open, std::string_view hint) {
  constexpr float HEIGHT = 44, DOT_STEP = 15;
  const Pressable field = clickable(id, {ImGui::GetContentRegionAvail().x, pt(HEIGHT)});
  const auto& key = waiting_keystroke();
  const bool is_written_to = key && !std::holds_alternative<Key>(*key) && drawing_top_layer();
  if (field.pressed || (is_open && is_written_to)) set_focus(field.id);
  const bool focused = offer_focus(field.id);
  if (focused && !is_open) is_open = true, set_focus(field.id);
  const bool entered = take_keys(pin, focused);
  const Gaps gap_before = [&](std::size_t position) {
    return field.corner.x + pt(MARGIN) + pt(DOT_STEP) * static_cast<float>(position);
  };
  if (field.pressed) place_cursor_at_pointer(pin, gap_before);
  draw_field(field, pin, gap_before, focused && hands().keys_count);
  if (pin.length() == 0)
    draw_text({gap_before(0) + pt(6), middle_of(field)}, hint, {.size = 17, .colour = palette::DIALOG_NOTE});
  for (std::size_t i = 0; i < pin.length(); ++i)
    ImGui::GetWindowDrawList()->AddCircleFilled({gap_before(i) + pt(DOT_STEP) / 2, middle_of(field)},
                                                pt(4.5F), ink(palette::STRONG));
  return entered;
}

bool text_field(int id, LineEditor& line, float width, float height) {
  const Pressable field = clickable(id, {pt(width), pt(height)});
  if (field.pressed) set_focus(field.id);
  const bool focused = offer_focus(field.id);
  const bool entered = take_keys(line, focused);

  const auto width_before = [&line](std::size_t position) {
    return text_size(shorten(line.text(), position), LETTERS).x;
  };
  // A long text moves to the left, so that the cursor stays in sight.
  const float hidden = std::max(width_before(line.cursor()) - pt(width - 2 * MARGIN), 0.0F);
  const Gaps gap_before = [&](std::size_t position) {
    return field.corner.x + pt(MARGIN) - hidden + width_before(position);
  };
  if (field.pressed) place_cursor_at_pointer(line, gap_before);
  draw_field(field, line, gap_before, focused && hands().keys_count);
  ImGui::PushClipRect({field.corner.x + pt(4), field.corner.y}, {field.opposite.x - pt(4), field.opposite.y},
                      true);
  draw_text({gap_before(0), middle_of(field)}, line.text(), LETTERS);
  ImGui::PopClipRect();
  return entered;
}

}  // namespace vezuz_izev
