#pragma once

#include <imgui.h>

#include <optional>

#include "desktop/keystroke.hpp"

// Which part of the window lies on top, and which of its controls has the keyboard. ImGui sees no key.
namespace vezuz_izev {

// From the bottom up.
enum class Layer { main_window, pairing_form, menu, update, approval, choice_list, warning };

// What the person's hands can do here now.
struct Hands {
  bool has_keyboard;  // the window has it
  bool keys_count;    // else nothing looks as if it took them,
  bool clicks_count;  // nor do the buttons that agree
};
const Hands& hands();

void begin_layers(Hands hands);  // around everything that a frame draws
void end_layers();

// Says what the window is that was begun last.
void enter_layer(Layer layer);

// Of the last frame. The list of choices is a part of its approval.
Layer top_layer();
bool drawing_top_layer();

// Tab and the arrows walk through the top layer's controls in the order they are drawn; an approval's arrows
// are its own. Every other keystroke waits for the next frame.
void send_to_top_layer(Keystroke keystroke);
bool take_key(Key key);  // when it waits, and what is being drawn lies on top

// Makes the last thing drawn a stop on that walk, and tells whether it has the keyboard.
bool offer_focus(ImGuiID control);
void set_focus(ImGuiID control);  // somebody writes there

const std::optional<Keystroke>& waiting_keystroke();  // for the control that has the keyboard

// Where the layer being drawn has its focus until Tab moves it. To be said in each frame before that control.
void open_focus_at(int control);
// Of the top layer. When its focus returns to where it opened, the keystroke that waits is forgotten, and so
// is a button that is held down.
bool focus_was_moved();
void return_focus();

// Each blink costs a whole picture, so the cursor comes to rest when nobody types.
void wake_text_cursor();
bool text_cursor_is_lit();

}  // namespace vezuz_izev
