#include "desktop/line_editor.hpp"

#include <algorithm>

#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t LONGEST_CHARACTER = 4;  // bytes

}  // namespace

LineEditor::LineEditor(std::size_t longest, std::string_view text)
    : longest_(longest), text_(longest * LONGEST_CHARACTER) {
  type(text);
  anchor_ = 0;  // the first key replaces what was proposed
}

void LineEditor::type(std::string_view text) {
  erase(selection_start(), selection_end());
  while (!text.empty() && length() < longest_) {
    const std::string_view character = shorten(text, 1);
    text.remove_prefix(character.size());
    if (static_cast<unsigned char>(character[0]) < ' ') continue;  // a copied PIN often brings its line end
    if (!text_.insert(byte_position(cursor_), character)) break;
    anchor_ = ++cursor_;
  }
}

void LineEditor::edit(Edit edit) {
  const auto [key, select, whole_side] = edit;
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

bool LineEditor::apply(const Keystroke& keystroke) {
  if (const auto* typed = std::get_if<SecretText>(&keystroke))
    type(typed->view());
  else if (const auto* change = std::get_if<Edit>(&keystroke))
    edit(*change);
  else if (is_key(keystroke, Key::space))
    type(" ");
  else
    return false;
  return true;
}

void LineEditor::place_cursor(std::size_t position) {
  cursor_ = anchor_ = std::min(position, length());
}

std::size_t LineEditor::byte_position(std::size_t character) const {
  return shorten(text_.view(), character).size();
}

void LineEditor::erase(std::size_t from, std::size_t to) {
  const std::size_t start = byte_position(from);
  text_.erase(start, byte_position(to) - start);
  cursor_ = anchor_ = from;
}

}  // namespace vezuz_izev
