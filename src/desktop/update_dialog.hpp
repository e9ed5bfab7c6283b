#pragma once

#include "desktop/desktop_app.hpp"

// The window's side of updates: its steps of a frame.
namespace vezuz_izev {

// Looks once, beside the frames. What it stages is announced in a line; no dialog interrupts the person.
void look_for_update(DesktopApp& app, std::filesystem::path state_path);

// Of the footer, as high as its row in points. True when it was pressed.
constexpr float UPDATE_BUTTON_HEIGHT = 32;
bool update_button(const StagedUpdate& update);
void open_update_dialog(DesktopApp& app);

// Draws the dialog, where it is open and no approval waits, and acts on what was pressed.
void show_update_ready_dialog(DesktopApp& app);

}  // namespace vezuz_izev
