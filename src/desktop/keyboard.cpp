#include "desktop/keyboard.hpp"

#include <SDL_clipboard.h>

#include <cstring>

namespace vezuz_izev {
namespace {

struct DialogBinding {
  SDL_Keycode code;
  DialogKey key;
  bool repeats = false;
};
constexpr DialogBinding DIALOG_KEYS[] = {
    {SDLK_RETURN, DialogKey::enter},         {SDLK_KP_ENTER, DialogKey::enter},
    {SDLK_ESCAPE, DialogKey::escape},        {SDLK_SPACE, DialogKey::space},
    {SDLK_UP, DialogKey::up, true},          {SDLK_DOWN, DialogKey::down, true},
    {SDLK_PAGEUP, DialogKey::page_up, true}, {SDLK_PAGEDOWN, DialogKey::page_down, true},
};

struct EditBinding {
  SDL_Keycode code;
  EditKey key;
};
constexpr EditBinding EDIT_KEYS[] = {
    {SDLK_BACKSPACE, EditKey::backspace}, {SDLK_DELETE, EditKey::remove}, {SDLK_LEFT, EditKey::left},
    {SDLK_RIGHT, EditKey::right},         {SDLK_HOME, EditKey::home},     {SDLK_END, EditKey::end},
};

void paste(ApprovalQueue& approvals) {
  char* text = SDL_GetClipboardText();
  if (!text) return;
  const std::size_t size = std::strlen(text);
  approvals.type({text, size});
  wipe(std::span(text, size));
  SDL_free(text);
}

void press(ApprovalQueue& approvals, const SDL_KeyboardEvent& event) {
  const auto [scancode, code, modifiers, unused] = event.keysym;
  const bool shift = modifiers & KMOD_SHIFT;
  const bool control = modifiers & KMOD_CTRL;
  if (code == SDLK_TAB) return approvals.press(shift ? DialogKey::previous_control : DialogKey::next_control);
  if (control && code == SDLK_a) return approvals.edit(EditKey::select_all, false, false);
  if ((control && code == SDLK_v) || (shift && code == SDLK_INSERT)) return paste(approvals);
  // A key that is still held down answers one dialog, not the next one as well.
  for (const DialogBinding& binding : DIALOG_KEYS)
    if (binding.code == code && (binding.repeats || !event.repeat)) return approvals.press(binding.key);
  for (const EditBinding& binding : EDIT_KEYS)
    if (binding.code == code) return approvals.edit(binding.key, shift, control);
}

}  // namespace

void type_into_dialog(ApprovalQueue& approvals, SDL_Event& event) {
  if (event.type == SDL_KEYDOWN) press(approvals, event.key);
  if (event.type != SDL_TEXTINPUT) return;
  const std::string_view text = event.text.text;
  if (text != " ") approvals.type(text);  // the space bar came as a key
  wipe(std::span(event.text.text));
}

}  // namespace vezuz_izev
