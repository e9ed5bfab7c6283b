#include "desktop/keyboard.hpp"

#include <SDL_video.h>

#include <bitset>
#include <cstring>

#include "desktop/clipboard.hpp"
#include "foundation/text.hpp"

// Last: X11's headers come with it, and they define everyday words.
#include <SDL_syswm.h>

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

// What is copied often brings blanks and a line end, which no PIN has at its ends.
std::optional<Keystroke> paste() {
  const ClipboardText clipboard = read_clipboard();
  if (!clipboard) return {};
  const SecretText whole = take_text(clipboard.get());
  return SecretText::copy_of(trim(whole.view()));
}

// Sees each of X11's events before SDL's own, which it corrects.
int correct_repeats(void*, SDL_Event* event) {
  static std::bitset<256> held;
  static bool repeats = false;
  if (event->type == SDL_KEYDOWN) event->key.repeat = repeats;
  if (event->type != SDL_SYSWMEVENT) return true;
  const XEvent& original = event->syswm.msg->msg.x11.event;
  if (original.type == FocusOut) held.reset();  // nobody tells of what happens to them now
  if (original.type == KeyRelease) held.reset(original.xkey.keycode);
  if (original.type == KeyPress) {
    repeats = held[original.xkey.keycode];
    held.set(original.xkey.keycode);
  }
  return false;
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

void tell_held_keys_apart() {
  if (SDL_GetCurrentVideoDriver() != std::string_view("x11")) return;
  SDL_EventState(SDL_SYSWMEVENT, SDL_ENABLE);
  SDL_SetEventFilter(correct_repeats, nullptr);
}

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
