#pragma once

#include "desktop/keystroke.hpp"

namespace vezuz_izev {

// One line of text while it is typed. It is edited in place, in one block that is wiped whole on every way
// out. Positions count characters.
class LineEditor {
 public:
  explicit LineEditor(std::size_t longest, std::string_view text = {});

  // At the cursor, in place of the selection; as many characters as there is room for.
  void type(std::string_view text);
  void edit(Edit edit);
  bool apply(const Keystroke& keystroke);  // false for a key that does not edit
  void place_cursor(std::size_t position);

  std::string_view text() const { return text_.view(); }
  SecretText take() { return std::move(text_); }  // hands over the block itself

  std::size_t length() const { return text_.characters(); }
  std::size_t cursor() const { return cursor_; }
  std::size_t selection_start() const { return std::min(cursor_, anchor_); }
  std::size_t selection_end() const { return std::max(cursor_, anchor_); }
  bool all_is_selected() const { return selection_end() - selection_start() == length(); }  // so when empty

 private:
  std::size_t byte_position(std::size_t character) const;
  void erase(std::size_t from, std::size_t to);

  std::size_t longest_;
  SecretText text_;
  std::size_t cursor_ = 0;
  std::size_t anchor_ = 0;  // the selection's other end
};

}  // namespace vezuz_izev
