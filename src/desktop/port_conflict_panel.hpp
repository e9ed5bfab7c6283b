#pragma once

#include "desktop/desktop_app.hpp"

// The warning about ports that other programs hold, and the way out that it offers.
namespace vezuz_izev {

void read_port_conflicts(DesktopApp& app);

// Draws nothing without a conflict or a failed restart. True when the button was pressed.
bool port_conflict_panel(const DesktopApp& app);

// Ends the listed programs beside the frames, and then the window, for a restart.
void force_stop_and_restart(DesktopApp& app);

}  // namespace vezuz_izev
