#pragma once

#include "foundation/secret.hpp"

namespace vezuz_izev {

enum class EditKey { backspace, remove, left, right, home, end, select_all };

// The PIN while it is typed. It is edited in place, in one block that is wiped whole on every way out, and
// nobody draws it. Positions count characters.
class PinEditor {
 public:
  static constexpr std::size_t LONGEST_PIN = 16;

  // At the cursor, in place of the selection; as many characters as there is room for.
  void type(std::string_view text);

  // `select` extends the selection. `whole_side` reaches to the end of the text, since words can't be seen in
  // it.
  void press(EditKey key, bool select = false, bool whole_side = false);
  void place_cursor(std::size_t position);

  SecretText take() { return std::move(pin_); }  // hands over the block itself

  std::size_t length() const { return pin_.characters(); }
  std::size_t cursor() const { return cursor_; }
  std::size_t selection_start() const { return std::min(cursor_, anchor_); }
  std::size_t selection_end() const { return std::max(cursor_, anchor_); }

 private:
  std::size_t byte_position(std::size_t character) const;
  void erase(std::size_t from, std::size_t to);

  SecretText pin_{SecretText::PIN_CAPACITY};
  std::size_t cursor_ = 0;
  std::size_t anchor_ = 0;  // the selection's other end
};

}  // namespace vezuz_izev
