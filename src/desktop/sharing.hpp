#pragma once

#include "desktop/desktop_app.hpp"

// The window's side of signing with a token on another machine: its steps of a frame.
namespace vezuz_izev {

void read_shares(DesktopApp& app);  // what has happened, and who signs with this machine's tokens
void disconnect_share(DesktopApp& app, const std::string& key);

// Each draws its dialog, where there is one, and acts on what was pressed.
void show_pairing_form(DesktopApp& app);
void show_remote_warning(DesktopApp& app);

}  // namespace vezuz_izev
