#include "desktop/keyboard.hpp"

#include <cstring>

#include "desktop/clipboard.hpp"

namespace vezuz_izev {
namespace {

struct KeyBinding {
  SDL_Keycode code;
  Key key;
  bool repeats = false;
};
constexpr KeyBinding KEYS[] = {
    {SDLK_RETURN, Key::enter},         {SDLK_KP_ENTER, Key::enter},
    {SDLK_ESCAPE, Key::escape},        {SDLK_SPACE, Key::space},
    {SDLK_UP, Key::up, true},          {SDLK_DOWN, Key::down, true},
    {SDLK_PAGEUP, Key::page_up, true}, {SDLK_PAGEDOWN, Key::page_down, true},
};

struct EditBinding {
  SDL_Keycode code;
  EditKey key;
};
constexpr EditBinding EDIT_KEYS[] = {
    {SDLK_BACKSPACE, EditKey::backspace}, {SDLK_DELETE, EditKey::remove}, {SDLK_LEFT, EditKey::left},
    {SDLK_RIGHT, EditKey::right},         {SDLK_HOME, EditKey::home},     {SDLK_END, EditKey::end},
};

SecretText take_text(char* text) {
  const std::size_t size = std::strlen(text);
  SecretText taken = SecretText::copy_of({text, size});
  wipe(std::span(text, size));
  return taken;
}

std::optional<Keystroke> paste() {
  const ClipboardText text = read_clipboard();
  if (!text) return {};
  return take_text(text.get());
}

std::optional<Keystroke> read_key(const SDL_KeyboardEvent& event) {
  const auto [scancode, code, modifiers, unused] = event.keysym;
  const bool shift = modifiers & KMOD_SHIFT;
  const bool control = modifiers & KMOD_CTRL;
  if (code == SDLK_TAB) return shift ? Key::previous_control : Key::next_control;
  if (control && code == SDLK_a) return Edit{EditKey::select_all};
  if ((control && code == SDLK_v) || (shift && code == SDLK_INSERT)) return paste();
  // A key that is still held down answers one dialog, not the next one as well.
  for (const KeyBinding& binding : KEYS)
    if (binding.code == code && (binding.repeats || !event.repeat)) return binding.key;
  for (const EditBinding& binding : EDIT_KEYS)
    if (binding.code == code) return Edit{binding.key, shift, control};
  return {};
}

}  // namespace

std::optional<Keystroke> read_keystroke(SDL_Event& event) {
  // A busy machine notices late that a finger has left its key. No PIN has digits that were not pressed.
  static bool repeats = false;
  if (event.type == SDL_KEYDOWN) {
    repeats = event.key.repeat;
    return read_key(event.key);
  }
  SecretText text = take_text(event.text.text);
  if (repeats || text.view() == " ") return {};  // the space bar came as a key
  return text;
}

}  // namespace vezuz_izev
