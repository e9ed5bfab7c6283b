#pragma once

#include <memory>

namespace vezuz_izev {

// Ends with a zero. Whoever takes it wipes it.
using ClipboardText = std::unique_ptr<char, void (*)(void*)>;

// Leaves no copy where other programs can read it. Nothing when the clipboard holds no text, or one so large
// that it would come in pieces.
ClipboardText read_clipboard();

}  // namespace vezuz_izev
