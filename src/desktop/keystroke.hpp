#pragma once

#include <variant>

#include "foundation/secret.hpp"

namespace vezuz_izev {

enum class Key { enter, escape, space, next_control, previous_control, up, down, page_up, page_down };

enum class EditKey { backspace, remove, left, right, home, end, select_all };
struct Edit {
  EditKey key;
  bool select = false;      // extends the selection
  bool whole_side = false;  // reaches to the end of the text: a PIN and a number have no words
};

// What the keyboard says, free of the window system. Typed and pasted text may be a PIN wherever it lands.
using Keystroke = std::variant<Key, Edit, SecretText>;

inline bool is_key(const Keystroke& keystroke, Key key) {
  return std::holds_alternative<Key>(keystroke) && std::get<Key>(keystroke) == key;
}

}  // namespace vezuz_izev
