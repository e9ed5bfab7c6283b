#pragma once

#include <expected>
#include <string>

#include "desktop/desktop.hpp"
#include "drivers/driver_adapter.hpp"
#include "startup/command_line.hpp"

namespace vezuz_izev {

// The agent itself: opens its state, serves pages and programs, shows the window, and takes all of it down
// again when the person quits. Call it on the thread that joined the desktop session. An error says, for
// people, why it could not start.
std::expected<UiEnding, std::string> run_application(AppConfig config, std::shared_ptr<DriverAdapter> tokens,
                                                     Descriptor further_starts);

}  // namespace vezuz_izev
