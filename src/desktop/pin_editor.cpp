#include "desktop/pin_editor.hpp"

#include <algorithm>

#include "foundation/text.hpp"

namespace vezuz_izev {

void PinEditor::type(std::string_view text) {
  erase(selection_start(), selection_end());
  while (!text.empty() && length() < LONGEST_PIN) {
    const std::string_view character = shorten(text, 1);
    text.remove_prefix(character.size());
    if (static_cast<unsigned char>(character[0]) < ' ') continue;  // a copied PIN often brings its line end
    if (!pin_.insert(byte_position(cursor_), character)) break;
    anchor_ = ++cursor_;
  }
}

void PinEditor::press(EditKey key, bool select, bool whole_side) {
  const std::size_t before = whole_side || cursor_ == 0 ? 0 : cursor_ - 1;
  const std::size_t after = whole_side ? length() : std::min(cursor_ + 1, length());
  const bool selected = cursor_ != anchor_;
  switch (key) {
    case EditKey::backspace:
      return selected ? erase(selection_start(), selection_end()) : erase(before, cursor_);
    case EditKey::remove:
      return selected ? erase(selection_start(), selection_end()) : erase(cursor_, after);
    case EditKey::left:
      cursor_ = selected && !select ? selection_start() : before;
      break;
    case EditKey::right:
      cursor_ = selected && !select ? selection_end() : after;
      break;
    case EditKey::home:
      cursor_ = 0;
      break;
    case EditKey::end:
      cursor_ = length();
      break;
    case EditKey::select_all:
      anchor_ = 0;
      cursor_ = length();
      return;
  }
  if (!select) anchor_ = cursor_;
}

void PinEditor::place_cursor(std::size_t position) {
  cursor_ = anchor_ = std::min(position, length());
}

std::size_t PinEditor::byte_position(std::size_t character) const {
  return shorten(pin_.view(), character).size();
}

void PinEditor::erase(std::size_t from, std::size_t to) {
  const std::size_t start = byte_position(from);
  pin_.erase(start, byte_position(to) - start);
  cursor_ = anchor_ = from;
}

}  // namespace vezuz_izev
